/*
 * Runs six layer operations on coordinates that look like degrees while the call declares metres,
 * and checks that each one rejects and adds no file. A second table sends the audit alone through
 * further pairs of declared CRS and unit, some refused and some accepted.
 */
import { readdirSync } from 'node:fs';
import { expect, test } from 'vitest';
import { temporaryFolder } from '../../testing/temporary-folder.ts';
import { FARM_CALLS } from '../fixtures/farm-calls.ts';
import { box, farmFiles, fixture, layerOf } from '../fixtures/farm.ts';
import * as gis from '../gis.ts';

/**
 * Its x of about 114 and y of about 35 lie within 180 and 90, so with an EPSG code in metres they
 * count as degrees.
 */
const IN_DEGREES = layerOf([null], [box(114, 35, 114.01, 35.01), { plot: 1 }]);
const overlay = { ...FARM_CALLS.overlay_geojson_polygons, overlayPath: 'overlay.geojson' };
const zonal = { ...FARM_CALLS.summarize_raster_by_polygons, rasterPath: 'dem.tif' };

test.each([
  ['the audit', gis.analyzeGeoJson, FARM_CALLS.analyze_geojson, 'plots.geojson'],
  ['the buffer', gis.bufferGeoJson, FARM_CALLS.buffer_geojson, 'samples.geojson'],
  ['an overlay', gis.overlayGeoJsonPolygons, overlay, 'overlay.geojson'],
  ['the reprojection', gis.reprojectGeoJson, FARM_CALLS.reproject_geojson, 'plots.geojson'],
  ['a point summary', gis.spatialJoinPointsToPolygons, FARM_CALLS.summarize_points_by_polygon, 'plots.geojson'],
  ['zonal statistics', gis.summarizeRasterByPolygons, zonal, 'plots.geojson'],
])('%s refuses a layer in degrees that is declared in metres', async (_, operate, args, layer) => {
  // The computed key comes last, so the layer in degrees replaces the good file of the same name
  // and the other inputs stay usable.
  const root = temporaryFolder({ ...farmFiles(), 'overlay.geojson': fixture('plots.geojson'), [layer]: IN_DEGREES });
  const files = readdirSync(root);
  const message = '图层坐标像是经纬度，与声明的坐标系“EPSG:4547”不符；请先核对数据的坐标系，再重投影到米制坐标系。';
  await expect(operate(root, args)).rejects.toThrow(message);
  expect(readdirSync(root)).toEqual(files);
});

// An undefined message marks a layer that must pass. A recognized geographic CRS is tested only
// for positions off the globe, whatever the unit says.
test.each([
  ['EPSG:4490', 'degrees', fixture('plots.geojson'), '图层坐标超出经纬度范围，与声明的坐标系“EPSG:4490”不符'],
  ['urn:ogc:def:crs:EPSG::4547', 'metres', IN_DEGREES, '图层坐标像是经纬度'],
  ['EPSG:4490', 'metres', IN_DEGREES, undefined],
  ['试验站坐标', 'metres', IN_DEGREES, undefined],
  // The audit counts single strays.
  ['EPSG:4547', 'metres', layerOf([box(114, 35, 115, 36)], [box(5e5, 3e6, 5e5 + 9, 3e6 + 9)]), undefined],
])('a layer declared as %s in %s', async (sourceCrs, coordinateUnit, layer, message) => {
  const root = temporaryFolder({ 'in.json': layer });
  const audit = gis.analyzeGeoJson(root, { inputPath: 'in.json', outputPath: 'out.json', sourceCrs, coordinateUnit });
  if (message) await expect(audit).rejects.toThrow(message);
  else await expect(audit).resolves.toMatchObject({ path: 'out.json' });
});
