/*
 * Checks longitude and latitude pairs and measures the distance between two of them on a sphere.
 * Input lists first become positions through positionOf, and isOnEarth then decides which of them
 * count. The order is longitude before latitude throughout, and swapping it would change both the
 * range check and the distance.
 */
import { z } from 'zod';
import { boundsOf, type Position } from './bounds.ts';
import { packTool } from './pack-tool.ts';

const MEAN_EARTH_RADIUS_M = 6_371_008.8;

/** Declared as a list of two, because several model providers refuse the tuple form of JSON Schema. */
const point = z.array(z.number()).length(2);

/**
 * A missing number becomes NaN, which fails both comparisons in isOnEarth, so an incomplete point
 * is invalid and not placed at zero.
 */
const positionOf = ([longitude = Number.NaN, latitude = Number.NaN]: number[]): Position => [longitude, latitude];
const isOnEarth = ([longitude, latitude]: Position) => Math.abs(longitude) <= 180 && Math.abs(latitude) <= 90;
const radians = (degrees: number) => (degrees * Math.PI) / 180;

/**
 * Haversine formula. Two points on the equator one degree apart give a = sin²(0.5°), an angle of
 * one degree, and so about 111,195 metres.
 */
function greatCircleMeters([fromLongitude, fromLatitude]: Position, [toLongitude, toLatitude]: Position): number {
  const haversine = (degrees: number) => Math.sin(radians(degrees) / 2) ** 2;
  const a =
    haversine(toLatitude - fromLatitude) +
    Math.cos(radians(fromLatitude)) * Math.cos(radians(toLatitude)) * haversine(toLongitude - fromLongitude);
  // Rounding can lift `a` slightly above 1 for opposite points, and the square root of a negative
  // number would be NaN.
  return MEAN_EARTH_RADIUS_M * 2 * Math.atan2(Math.sqrt(a), Math.sqrt(Math.max(0, 1 - a)));
}

export const tools = [
  packTool({
    name: 'validate_coordinates',
    description: '检查一组 WGS84 经纬度数值的有效范围；坐标按 [经度, 纬度] 输入。',
    input: { points: z.array(point).min(1).max(1_000) },
    output: {
      total: z.number(),
      valid: z.number(),
      invalidIndexes: z.array(z.number()),
      bounds: z.array(z.number()).nullable(),
    },
    run({ points }) {
      const positions = points.map(positionOf);
      const valid = positions.filter(isOnEarth);
      // Indexes refer to the input order from 0. For [[181, 0], [10, 20]] the result is [0], and
      // the bounds cover the second point alone.
      const invalidIndexes = positions.flatMap((position, index) => (isOnEarth(position) ? [] : index));
      return { total: points.length, valid: valid.length, invalidIndexes, bounds: boundsOf(valid) };
    },
  }),
  packTool({
    name: 'distance_between_points',
    description: '按 WGS84 经纬度计算两点球面大圆距离（米）；约算，不代替测绘级椭球距离。',
    input: { from: point, to: point },
    output: { meters: z.number(), kilometers: z.number(), method: z.string() },
    run(args) {
      const [from, to] = [positionOf(args.from), positionOf(args.to)];
      if (!isOnEarth(from) || !isOnEarth(to)) throw new Error('经纬度超出范围。');
      const meters = greatCircleMeters(from, to);
      return { meters, kilometers: meters / 1000, method: '球面大圆距离' };
    },
  }),
];
