/*
 * Compares two lists of names, or two version numbers, purely from the arguments. Names are first
 * brought to one spelling, so the comparisons and the duplicate check see the same strings. A
 * version is split into core and pre-release, and the pre-release decides only when the cores are
 * equal.
 */
import { z } from 'zod';
import { distinct } from '../../../contracts/values.ts';
import { boundedText, packTool, repeatedValues, textList } from './pack-tool.ts';

/**
 * The core takes no leading zeros. Build metadata after "+" is matched but not captured, so it
 * can't affect the order.
 */
const VERSION = /^((?:0|[1-9]\d*)(?:\.(?:0|[1-9]\d*)){2})(?:-([A-Za-z\d]+(?:\.[A-Za-z\d]+)*))?(?:\+[A-Za-z\d.-]+)?$/;

const nameList = z.array(boundedText(1, 500)).max(500);

const plainName = (name: string) => name.trim().replaceAll('\\', '/').replace(/^\.\//, '');
const isNumeric = (identifier: string) => /^\d+$/.test(identifier);

function parseVersion(text: string) {
  const [, core, preRelease] = VERSION.exec(text) ?? [];
  if (!core) throw new Error('版本号应为 major.minor.patch，可附带预发布号。');
  return { core: core.split('.'), preRelease: preRelease?.split('.') };
}

function compareIdentifiers(left: string, right: string): number {
  // BigInt, since a long run of digits would lose its last ones as a Number.
  if (isNumeric(left) && isNumeric(right)) return Number(BigInt(left) - BigInt(right));
  // A numeric identifier ranks below a word: a against 9 gives 1 - 0 = 1.
  return Number(isNumeric(right)) - Number(isNumeric(left)) || left.localeCompare(right);
}

function compareInTurn(left: string[], right: string[]): number {
  const shared = left
    .slice(0, right.length)
    .map((identifier, index) => compareIdentifiers(identifier, right[index] ?? ''));
  // When the shared part is equal, the longer list is greater: alpha.1 beats alpha by 2 - 1.
  return shared.find((order) => order !== 0) ?? left.length - right.length;
}

function compareVersions(leftText: string, rightText: string): number {
  const [left, right] = [parseVersion(leftText), parseVersion(rightText)];
  // Unless both have a pre-release, the version without one is greater: 1.0.0-alpha against 1.0.0
  // gives 0 - 1 = -1.
  const byPreRelease =
    left.preRelease && right.preRelease
      ? compareInTurn(left.preRelease, right.preRelease)
      : Number(!left.preRelease) - Number(!right.preRelease);
  return Math.sign(compareInTurn(left.core, right.core) || byPreRelease);
}

export const tools = [
  packTool({
    name: 'verify_deliverables',
    description: '对比预期和实际交付物名称，报告缺失及多余项；只处理传入的清单。',
    input: { expected: nameList, actual: nameList },
    output: { complete: z.boolean(), missing: textList, unexpected: textList, duplicateActual: textList },
    run(args) {
      const [expected, actual] = [args.expected.map(plainName), args.actual.map(plainName)];
      const missing = distinct(expected).filter((name) => !actual.includes(name));
      const unexpected = distinct(actual).filter((name) => !expected.includes(name));
      return { complete: missing.length === 0, missing, unexpected, duplicateActual: repeatedValues(actual) };
    },
  }),
  packTool({
    name: 'compare_versions',
    description: '比较两个三段式版本号及可选预发布号；不访问软件仓库。',
    input: { left: boundedText(1, 100), right: boundedText(1, 100) },
    output: { order: z.number(), newer: z.string().nullable() },
    run({ left, right }) {
      const order = compareVersions(left, right);
      return { order, newer: order === 0 ? null : order > 0 ? left : right };
    },
  }),
];
