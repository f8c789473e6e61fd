/*
 * Derives slope and aspect rasters from a DEM and writes them with a JSON summary of method,
 * source, statistics and warnings. Arguments are checked first, so a bad call fails before the
 * file is hashed. The elevations are then read into memory as metres while the file is open, and
 * the gradients are worked out row by row after it is closed. Before anything is written, the
 * source is compared with the state recorded at the start, so that the hash in the summary belongs
 * to the data that was used.
 */
import { asText, type JsonObject } from '../../../contracts/values.ts';
import { checkedNumber, finiteParameter, nonBlankText } from '../frame/arguments.ts';
import { type DeclaredSpace, declaredSpace, isRecognizedGeographic, requireProjectedMetres } from '../frame/crs.ts';
import { grouped, MAX_TERRAIN_PIXELS } from '../frame/limits.ts';
import { type Output, writeWithSummary } from '../frame/outputs.ts';
import { EXTENSIONS, requireDifferentPaths, requireExtension } from '../frame/paths.ts';
import { reportHead, sha256Of, warningsOf } from '../frame/report.ts';
import { type StopSignal, throwIfStopped } from '../frame/stop-signal.ts';
import { rasterAffine } from './affine.ts';
import { outputNoDataOutside } from './float32-tiff.ts';
import { allowsMetres } from './geo-keys.ts';
import { georeferenceMembers, rasterCrsWarnings } from './grid.ts';
import { groundScales } from './ground-scale.ts';
import { type Raster, withRaster } from './raster.ts';
import { SlopeAndAspect } from './slope-aspect.ts';
import { assertSourceUnchanged, identifyRaster, sourceMembers } from './source.ts';
import { calibrationWarning } from './stated-calibration.ts';

/**
 * A rise of about 1.7 cm per kilometre.
 */
const DEFAULT_FLAT_DEGREES = 0.001;
const MAX_FLAT_DEGREES = 10;
/**
 * Decides only whether the rotation warning appears; the gradients use the full affine in either
 * case.
 */
const MIN_SKEW = 1e-12;
const UNDECLARED = '必须明确 elevationLabel 和 verticalUnitLabel；Quillfen 不猜测 DEM 高程含义或垂直单位。';

/** Degrees are taken only for a system that is known to be geographic. */
function readSpace(args: JsonObject): DeclaredSpace {
  // Degrees with a system that isn't recognized go to `requireProjectedMetres`, like everything
  // else.
  const isGeographic = args.coordinateUnit === 'degrees' && isRecognizedGeographic(asText(args.sourceCrs));
  return isGeographic ? declaredSpace(args) : requireProjectedMetres(args, 'DEM 地形分析');
}

/**
 * The labels are recorded but not interpreted; the scale alone converts, such as 0.3048 for feet.
 * It must be positive, since a negative one would turn hills into valleys and reverse each aspect.
 */
function readElevation(args: JsonObject) {
  return {
    elevationLabel: nonBlankText(args.elevationLabel, UNDECLARED),
    verticalUnitLabel: nonBlankText(args.verticalUnitLabel, UNDECLARED),
    verticalScaleToMetres: checkedNumber(
      args.verticalScaleToMetres,
      'verticalScaleToMetres 必须是大于 0 的有限数值。',
      (scale) => scale > 0,
    ),
    verticalOffsetMetres: finiteParameter(args.verticalOffsetMetres, 0, 'verticalOffsetMetres'),
  };
}

/**
 * Runs before any elevation is read, so a DEM over the pixel limit is refused before `readMetres`
 * allocates 8 bytes for each pixel.
 */
function checkDem(dem: Raster, { sourceCrs, coordinateUnit }: DeclaredSpace) {
  if (dem.width < 3 || dem.height < 3) throw new Error('DEM 至少需要 3 × 3 像元才能计算 Horn 坡度与坡向。');
  if (dem.pixels > MAX_TERRAIN_PIXELS)
    throw new Error(`地形分析单次最多处理 ${grouped(MAX_TERRAIN_PIXELS)} 像元；请先按研究区裁剪或分块。`);
  const affine = rasterAffine(dem);
  const warnings = warningsOf(
    ...rasterCrsWarnings(sourceCrs, dem.crs),
    !dem.pixelIsArea && 'DEM 声明 PixelIsPoint；Horn 邻域按规则网格处理，解释前应复核该数据的采样与配准规范。',
    Math.max(Math.abs(affine.b), Math.abs(affine.d)) > MIN_SKEW &&
      '检测到旋转或剪切网格；梯度已通过完整仿射 Jacobian 转换到地图 x/y 方向。',
    '输出为未压缩 Float32 GeoTIFF；正式归档可在 QGIS/GDAL 中转换为带 DEFLATE/ZSTD 的 COG。',
  );
  const isInDegrees = coordinateUnit === 'degrees';
  // Not asked of a DEM in degrees, whose horizontal distances are converted to metres through the
  // scale of each row.
  if (!isInDegrees && !allowsMetres(dem.geoKeys)) {
    throw new Error('GeoTIFF GeoKeys 未确认水平线性单位为米；DEM 地形分析已停止，避免水平/垂直单位比值错误。');
  }
  return { affine, warnings, scaleOfRow: groundScales(dem, affine, isInDegrees) };
}

/**
 * A missing value is NaN and stays NaN through the conversion, which is how `addRow` recognizes
 * it. The offset shifts all elevations alike and cancels out in the gradients, so it affects the
 * reported calibration but not the slope.
 */
async function readMetres(dem: Raster, band: number, elevation: ReturnType<typeof readElevation>) {
  const { verticalScaleToMetres: scale, verticalOffsetMetres: offset } = elevation;
  const metres = new Float64Array(dem.pixels);
  await dem.scanBand(band, (values, firstPixel) => {
    // Converted and copied at once, because the next block reuses the same buffer.
    for (let at = 0; at < values.length; at++) metres[firstPixel + at] = values[at]! * scale + offset;
  });
  return metres;
}

export async function deriveTerrainFromDem(root: string, args: JsonObject, signal?: StopSignal) {
  const inputPath = requireExtension(args.inputPath, EXTENSIONS.raster, 'DEM 输入');
  const slopePath = requireExtension(args.slopePath, EXTENSIONS.raster, '坡度输出');
  const aspectPath = requireExtension(args.aspectPath, EXTENSIONS.raster, '坡向输出');
  const summaryPath = requireExtension(args.summaryPath, EXTENSIONS.report, '地形分析审计输出');
  await requireDifferentPaths(root, {
    'DEM 输入': inputPath,
    坡度输出: slopePath,
    坡向输出: aspectPath,
    审计输出: summaryPath,
  });
  const space = readSpace(args);
  const elevation = readElevation(args);
  // Both outputs share one no-data value, and 0–360 covers what either can hold: slopes up to 90
  // and bearings below 360.
  const noData = outputNoDataOutside(args.outputNoData, 0, 360);
  // An explicit 0 is kept, and then only cells without any rise count as flat.
  const flatThreshold = checkedNumber(
    args.flatSlopeThresholdDegrees ?? DEFAULT_FLAT_DEGREES,
    `flatSlopeThresholdDegrees 必须位于 0–${MAX_FLAT_DEGREES}°。`,
    (degrees) => degrees >= 0 && degrees <= MAX_FLAT_DEGREES,
  );

  const source = await identifyRaster(root, inputPath, 'DEM GeoTIFF 输入不是普通文件。');
  // Everything that needs the open file happens in here: the band and the DEM are checked first,
  // then the elevations are read. What is returned can be used after the file is closed.
  const { dem, band, affine, warnings, scaleOfRow, metres } = await withRaster(source, signal, async (dem) => {
    const band = dem.requireBand(args.band);
    return { dem, band, ...checkDem(dem, space), metres: await readMetres(dem, band, elevation) };
  });
  const terrain = new SlopeAndAspect(dem, affine, flatThreshold, noData);
  // The first and last rows have no complete neighbourhood and are left out, as `addRow` requires.
  // It leaves out the outer columns itself.
  for (let row = 1; row < dem.height - 1; row++) {
    throwIfStopped(signal);
    terrain.addRow(metres, row, scaleOfRow(row));
  }
  // Flat cells are counted here too, so a completely level DEM passes although it has no aspect at
  // all.
  if (terrain.slopeDegrees.running.count === 0) throw new Error('DEM 没有可用于 3 × 3 Horn 地形分析的完整有效邻域。');
  // Must come after the last read and before the write: a change during the long calculation then
  // stops the operation with no output written.
  await assertSourceUnchanged(source);

  const slope = { path: slopePath, kind: 'slope', content: terrain.slope.bytes } satisfies Output;
  const aspect = { path: aspectPath, kind: 'aspect', content: terrain.aspect.bytes } satisfies Output;
  // Size and hash are taken from the bytes in memory, the same ones that are handed over for
  // writing.
  const described = ({ path, content }: Output) => ({
    path,
    bytes: content.length,
    sha256: sha256Of(content),
    noData,
    dataType: 'Float32',
  });
  // Renamed to the members that `calibrationWarning` compares with the file's own statement.
  const calibration = { scale: elevation.verticalScaleToMetres, offset: elevation.verticalOffsetMetres };
  const { width, height, pixels, bands, pixelIsArea } = dem;
  // The pixel area is reported for metres only, because for degrees the affine's area would be in
  // square degrees.
  const summary = {
    ...reportHead('DEM terrain analysis'),
    method: {
      name: 'Horn 3 × 3 finite-difference gradient',
      slopeUnit: 'degrees',
      slopePercentDefinition: 'tan(slope) × 100',
      aspectDefinition: 'downslope direction clockwise from true grid north; 0°=N, 90°=E',
      flatAspectPolicy: `slope ≤ ${flatThreshold}° is flat and aspect is NoData`,
      borderPolicy: 'one-pixel border is NoData',
      noDataPolicy: 'any missing value in the 3 × 3 neighborhood makes the output cell NoData',
    },
    source: { ...sourceMembers(source), width, height, pixels, bands, band, noData: dem.noData, ...elevation },
    georeference: {
      ...georeferenceMembers(space, dem, affine),
      pixelIsArea,
      ...(space.coordinateUnit === 'metres' && { pixelAreaSquareMetres: affine.pixelArea }),
    },
    outputs: { slope: described(slope), aspect: described(aspect) },
    statistics: terrain.statistics(),
    warnings: warningsOf(calibrationWarning(dem, { band, ...calibration }), ...warnings),
    limitations: [
      '坡度与坡向对 DEM 分辨率、垂直精度、填洼处理和噪声敏感；本工具不自动平滑、填洼或改变高程。',
      space.coordinateUnit === 'metres'
        ? '坡向以投影网格北为基准；大范围或高精度研究应评估子午线收敛角与投影形变。'
        : '水平距离按每行纬度在 WGS 84 椭球上由经纬度换算为米；坡向以真北为基准。',
      '地形结果可用于农业分区、侵蚀风险与机械作业分析，但不能单独替代现场调查或法定测绘成果。',
    ],
  };
  return writeWithSummary(root, [slope, aspect], summaryPath, summary, signal);
}
