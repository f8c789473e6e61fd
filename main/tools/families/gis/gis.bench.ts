// The tools near their limits, each beside GDAL doing the same work on the same files. Needs Debian's `gdal-bin`.

import { execFileSync, spawnSync } from 'node:child_process';
import { rmSync } from 'node:fs';
import { join } from 'node:path';
import { describe, test } from 'vitest';
import { FARM_CALLS } from '../../../gis/fixtures/farm-calls.ts';
import { gridOf, layerOf, rasterOf } from '../../../gis/fixtures/farm.ts';
import { longestHoldMs, median, reportFigure } from '../../../testing/bench.ts';
import { toolWorkspace } from '../../testing.ts';

/**
 * An odd number, so that the median is a round that was really measured and one slow round cannot
 * shift it far.
 */
const ROUNDS = 3;
/**
 * Upper left corner, in metres, of both the rasters and the field layers; sharing it makes the
 * polygons lie on the terrain.
 */
const [WEST, NORTH] = [520_000, 3_880_000];
/**
 * When the program is missing, spawnSync does not throw but returns a null status, so the suite is
 * skipped instead of failing.
 */
const hasGdal = spawnSync('gdalinfo', ['--version']).status === 0;
const TILED_DEFLATE = '-co COMPRESS=DEFLATE -co TILED=YES';

/**
 * Two waves, together between -2 and 2, put the heights between 400 and 1,600, plus a repeating
 * step of 0 to 6 that roughens neighbouring cells. Another phase gives a different band on the
 * same grid.
 */
function hills(width: number, height: number, phase = 0): Uint8Array {
  const wave = (x: number, y: number) => Math.sin(x / 23 + phase) * Math.cos(y / 17) + Math.sin((x + 2 * y) / 131);
  const rows = gridOf(width, height, (x, y) => 1000 + 300 * wave(x, y) + ((x * 7919 + y * 104_729) % 7));
  // Pixels of 10 m; the negative height makes the rows run southward from the corner.
  return rasterOf(rows, { affine: [10, 0, WEST, 0, -10, NORTH] });
}

/** Round fields on a square lattice. */
function fields(count: number, spacing: number, radius: number, vertices: number): string {
  // The smallest square that holds them all: 20,000 fields need 142 columns, and the last row
  // stays partly empty.
  const side = Math.ceil(Math.sqrt(count));
  const features = Array.from({ length: count }, (_, index): [object, object] => {
    const [x, y] = [WEST + ((index % side) + 0.5) * spacing, NORTH - (Math.floor(index / side) + 0.5) * spacing];
    // A GeoJSON ring must end on its first position. The remainder takes the extra vertex back to
    // angle 0, so both ends are exactly equal, which a rounded sine of a full turn would not
    // ensure.
    const ring = Array.from({ length: vertices + 1 }, (_, vertex) => {
      const angle = ((vertex % vertices) / vertices) * 2 * Math.PI;
      return [x + radius * Math.cos(angle), y + radius * Math.sin(angle)];
    });
    return [{ type: 'Polygon', coordinates: [ring] }, { plot: index }];
  });
  return layerOf(...features);
}

interface Contest {
  name: string;
  tool: keyof typeof FARM_CALLS;
  args?: object;
  files: () => Record<string, string | Uint8Array>;
  /** Command lines that bring the files into their usual form. */
  setUp?: string[];
  /** The same work by GDAL. Its outputs begin with `gdal`. */
  gdal: string[];
}

/**
 * Count, sum and sum of squares for each zone are enough for mean and spread. The zones come from
 * gdal.tif, so gdal_rasterize has to run before this script.
 */
const ZONAL_MEANS = `from osgeo import gdal
import numpy
values = gdal.Open('dem.tif').ReadAsArray().ravel()
zones = gdal.Open('gdal.tif').ReadAsArray().ravel()
counts, sums, squares = (numpy.bincount(zones, weights) for weights in (None, values, values * values))
`;
/**
 * Setting output to None at the end closes the data source, which makes GDAL write out the file.
 */
const OVERLAY = `from osgeo import ogr
subjects, overlays = ogr.Open('plots.geojson'), ogr.Open('cuts.geojson')
memory = ogr.GetDriverByName('Memory').CreateDataSource('')
output = ogr.GetDriverByName('GeoJSON').CreateDataSource('gdal.geojson')
subjects.GetLayer().Intersection(memory.CopyLayer(overlays.GetLayer(), 'cuts'), output.CreateLayer('pieces'))
output = None
`;
const PACK_DEM = `gdal_translate -q ${TILED_DEFLATE} raw.tif dem.tif`;

const CONTESTS: Contest[] = [
  {
    name: 'index, 25 million pixels',
    tool: 'calculate_normalized_difference_raster',
    // Small sources keep the set-up cheap; the second command stretches the two bands to 5000 ×
    // 5000, the 25 million pixels of the name.
    files: () => ({ 'a.tif': hills(1250, 1250), 'b.tif': hills(1250, 1250, 1) }),
    setUp: [
      'gdalbuildvrt -q -separate both.vrt a.tif b.tif',
      `gdal_translate -q -ot UInt16 -a_nodata 0 -outsize 5000 5000 -r bilinear ${TILED_DEFLATE} both.vrt image.tif`,
    ],
    gdal: [
      'gdal_calc.py --quiet -A image.tif --A_band 2 -B image.tif --type Float32 --calc (1.0*A-B)/(1.0*A+B) --outfile gdal.tif',
      'gdalinfo -stats gdal.tif',
    ],
  },
  {
    name: 'terrain, 8 million pixels',
    tool: 'derive_terrain_from_dem',
    files: () => ({ 'raw.tif': hills(4000, 2000) }),
    setUp: [PACK_DEM],
    gdal: ['gdaldem slope -q dem.tif gdal.tif', 'gdaldem aspect -q dem.tif gdal2.tif', 'gdalinfo -stats gdal.tif'],
  },
  {
    name: 'zones, 20,000 over 42 million candidate pixels',
    tool: 'summarize_raster_by_polygons',
    args: { rasterPath: 'dem.tif' },
    // The 142 columns of 450 m span 63,900 m and so fit the 64,000 m of the raster. A diameter of
    // 424 m keeps neighbouring fields apart.
    files: () => ({
      'raw.tif': hills(1600, 1600),
      'plots.geojson': fields(20_000, 450, 212, 16),
      'zonal.py': ZONAL_MEANS,
    }),
    setUp: [
      `gdal_translate -q -outsize 6400 6400 -r bilinear -a_ullr ${WEST} ${NORTH} ${WEST + 64_000} ${NORTH - 64_000} ${TILED_DEFLATE} raw.tif dem.tif`,
    ],
    gdal: [
      `gdal_rasterize -q -a plot -ot Int32 -tr 10 10 -te ${WEST} ${NORTH - 64_000} ${WEST + 64_000} ${NORTH} plots.geojson gdal.tif`,
      '/usr/bin/python3 zonal.py',
    ],
  },
  {
    name: 'regions, 8 million pixels',
    tool: 'extract_agricultural_regions',
    args: {
      inputPath: 'dem.tif',
      minimumScore: 1100,
      minimumAreaHectares: 0,
      qualityPath: null,
      minimumQuality: null,
      maximumRegions: 20_000,
    },
    files: () => ({ 'raw.tif': hills(4000, 2000) }),
    setUp: [PACK_DEM],
    gdal: [
      'gdal_calc.py --quiet -A dem.tif --type Byte --NoDataValue 0 --calc A>=1100 --outfile gdal.tif',
      'gdal_polygonize.py -q -8 gdal.tif gdal.geojson',
    ],
  },
  {
    name: 'reprojection, 600,000 positions',
    tool: 'reproject_geojson',
    // Each ring has 39 vertices and the closing one: 15,000 × 40 = 600,000 positions.
    files: () => ({ 'plots.geojson': fields(15_000, 200, 90, 39) }),
    gdal: ['ogr2ogr -s_srs EPSG:4547 -t_srs EPSG:4490 gdal.geojson plots.geojson'],
  },
  {
    name: 'overlay, 2,200 by 2,200 polygons',
    tool: 'overlay_geojson_polygons',
    args: { overlayPath: 'cuts.geojson', overlayIdField: 'plot', operation: 'intersection' },
    // Spacings of 200 and 207 m make the two lattices drift apart, from 3.5 m at the first column
    // to over 300 m at the last, so the pairs overlap in many different ways.
    files: () => ({
      'plots.geojson': fields(2200, 200, 120, 96),
      'cuts.geojson': fields(2200, 207, 130, 96),
      'overlay.py': OVERLAY,
    }),
    gdal: ['/usr/bin/python3 overlay.py'],
  },
];

describe.skipIf(!hasGdal)('beside GDAL', () => {
  test.each(CONTESTS)('$name', async ({ name, tool, args, files, setUp = [], gdal }) => {
    const { root, run } = toolWorkspace(files());
    const execute = (line: string) => {
      // The line is split at single spaces and no shell sees it. Arguments therefore cannot
      // contain spaces or quotes, and the >= in a formula is not taken for a redirection.
      const [program = '', ...words] = line.split(' ');
      // A failing command throws and ends the contest. With PAM off, GDAL leaves no side files, so
      // statistics saved in one round cannot shorten the next.
      execFileSync(program, words, {
        cwd: root,
        stdio: ['ignore', 'ignore', 'pipe'],
        env: { ...process.env, GDAL_PAM_ENABLED: 'NO' },
      });
    };
    // Runs once, before the rounds, and is not timed.
    setUp.forEach(execute);

    const [ours, theirs, holds]: [number[], number[], number[]] = [[], [], []];
    for (let round = 0; round < ROUNDS; round++) {
      // Both sides must write their outputs anew in each round; force ignores those that a contest
      // does not make.
      for (const output of ['成果', 'gdal.tif', 'gdal2.tif', 'gdal.geojson'])
        rmSync(join(root, output), { recursive: true, force: true });
      const start = performance.now();
      // The contest's own arguments come last and override those of the shared call.
      holds.push(await longestHoldMs(() => run(tool, { ...FARM_CALLS[tool], ...args })));
      const between = performance.now();
      // GDAL's time includes starting a process for each command line, whereas the tool runs
      // inside this one.
      gdal.forEach(execute);
      ours.push(between - start);
      theirs.push(performance.now() - between);
    }
    reportFigure({ name: `GIS ${name}`, measured: median(ours), bare: median(theirs), aim: 1.5 });
    reportFigure({ name: '  longest hold of the main loop', measured: median(holds), aim: 50 });
  });
});
