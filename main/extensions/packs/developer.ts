/*
 * Two offline helpers for text: a SHA-256 digest and a structural comparison of two JSON values.
 * The comparison walks both values together and collects the paths where they differ, sharing one
 * list and one truncation flag across the recursion.
 */
import { createHash } from 'node:crypto';
import { z } from 'zod';
import { distinct } from '../../../contracts/values.ts';
import { boundedText, packTool, textList } from './pack-tool.ts';

const MAX_DIFFERENCES = 100;
const MAX_DEPTH = 20;

const isContainer = (value: unknown): value is object => typeof value === 'object' && value !== null;
/**
 * The tilde has to be escaped first, or the ~1 made from a slash would be escaped again. "a/b~c"
 * becomes "a~1b~0c".
 */
const pointerSegment = (name: string) => name.replaceAll('~', '~0').replaceAll('/', '~1');

function compareJson(leftRoot: unknown, rightRoot: unknown) {
  const differences: string[] = [];
  let truncated = false;

  function compare(left: unknown, right: unknown, location: string, depth: number): void {
    // Once 100 paths are listed, the next pair visited sets the flag, whether it differs or not.
    if (differences.length >= MAX_DIFFERENCES || depth > MAX_DEPTH) {
      truncated = true;
    } else if (isContainer(left) && isContainer(right) && Array.isArray(left) === Array.isArray(right)) {
      // A name that one side lacks reads as undefined, which parsed JSON never holds, so it counts
      // as a difference even against null. Maps also keep inherited names such as "constructor"
      // from being found.
      const [ofLeft, ofRight] = [new Map(Object.entries(left)), new Map(Object.entries(right))];
      for (const name of distinct([...ofLeft.keys(), ...ofRight.keys()])) {
        compare(ofLeft.get(name), ofRight.get(name), `${location}/${pointerSegment(name)}`, depth + 1);
      }
    } else if (!Object.is(left, right)) differences.push(location);
  }

  compare(leftRoot, rightRoot, '', 0);
  // A comparison that was cut short can't vouch for the rest, so it never reports equality.
  return { equal: differences.length === 0 && !truncated, differences, truncated };
}

export const tools = [
  packTool({
    name: 'sha256_text',
    description: '计算输入文本 UTF-8 字节的 SHA-256 摘要，便于核对传输和版本。',
    input: { text: boundedText(0, 200_000) },
    output: { sha256: z.string(), bytes: z.number() },
    run: ({ text }) => ({ sha256: createHash('sha256').update(text).digest('hex'), bytes: Buffer.byteLength(text) }),
  }),
  packTool({
    name: 'compare_json',
    description: '离线比较两个 JSON 值的差异路径；最多返回前 100 处，不修改文件。',
    input: { left: boundedText(0, 200_000), right: boundedText(0, 200_000) },
    output: { equal: z.boolean(), differences: textList, truncated: z.boolean() },
    run: ({ left, right }) => compareJson(JSON.parse(left), JSON.parse(right)),
  }),
];
