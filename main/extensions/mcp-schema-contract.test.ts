/*
 * These tests pin down which schemas compilation refuses and how values and outcomes are then
 * judged. A refused schema is expected to show up as a definitionError on the resolved contract,
 * not as a rejected promise, so most cases go through compile first and audit second. The local
 * audit helper chains the two steps with one fixed label, and that label opens the finding texts.
 * The expected messages are matched literally, so changing their wording breaks these cases.
 */
import { expect, test } from 'vitest';
import { auditMcpMutationOutcome, auditMcpSchemaValue, compileMcpSchemaContract } from './mcp-schema-contract.ts';

/**
 * The depth counts the wrappers: nested(2) is { not: { not: {} } }.
 */
const nested = (depth: number): unknown => (depth === 0 ? {} : { not: nested(depth - 1) });
const audit = async (schema: unknown, value: unknown) =>
  auditMcpSchemaValue(await compileMcpSchemaContract(schema), value, '输入');

// The third entry is a part of the expected error, and a row without it must compile. Several rows
// sit just past a limit: 513 characters against 512, and 4,095 zeros that with their array and the
// root object come to 4,097 values.
test.each<[string, unknown, string?]>([
  ['a local reference', { $ref: '#/$defs/point', $defs: { point: {} } }],
  ['properties named like keywords', { properties: { pattern: {}, $ref: {}, properties: { pattern: 'a' } } }],
  ['sample data named like keywords', { default: { pattern: 1, $ref: 'a' } }],
  ['an older draft', { $schema: 'http://json-schema.org/draft-04/schema#', items: [{}] }],
  ['32 levels', nested(32)],
  ['33 levels', nested(33), 'schema 深度超过 32 上限'],
  ['a remote reference', { properties: { properties: { $ref: 'other.json' } } }, '禁止远程引用'],
  ['a long pattern', { anyOf: [{ pattern: 'a'.repeat(513) }] }, 'schema pattern 超过 512 字符上限'],
  ['a long text', { title: 'a'.repeat(65_536) }, 'schema 超过 65536 字节上限'],
  ['many nodes', { enum: Array(4_095).fill(0) }, 'schema 节点超过 4096 上限'],
  ['the tuple form of an older draft', { items: [{}] }, 'schema is invalid'],
])('a schema with %s', async (_, schema, error) => {
  const { definitionError } = await compileMcpSchemaContract(schema);
  // Without an error text the expression stays undefined, so the contract must then carry no
  // definitionError.
  expect(definitionError).toEqual(error && expect.stringContaining(error));
});

// A backtracking matcher tries exponentially many ways to split 64 letters before the final "!"
// rules out a match. Such a value has to come back as failed instead of hanging the run.
test.each([
  ['a catastrophic expression', { pattern: '^(a+)+$' }, `${'a'.repeat(64)}!`],
  ['a catastrophic name pattern', { patternProperties: { '^(a+)+$': false } }, { [`${'a'.repeat(64)}!`]: 1 }],
  ['an endless reference', { allOf: [{ $ref: '#' }] }, {}],
  ['an asynchronous validator', { $async: true, type: 'string' }, 1],
])('%s fails the value', async (_, schema, value) => expect((await audit(schema, value)).passed).toBe(false));

test('a schema that is too much for the main thread is judged like any other', async () => {
  // The names run from p0 to p1999, so the p1999 case below proves that the last property is
  // checked too.
  const properties = Object.fromEntries(Array.from({ length: 2_000 }, (_, n) => [`p${n}`, { type: 'string' }]));
  const contract = await compileMcpSchemaContract({ properties });
  expect(await auditMcpSchemaValue(contract, { p0: '土' }, '输入')).toMatchObject({ verified: true });
  expect((await auditMcpSchemaValue(contract, { p1999: 1 }, '输入')).findings).toEqual(['输入/p1999 must be string']);
  const broken = await compileMcpSchemaContract({ properties: { ...properties, last: { $ref: '#/nowhere' } } });
  expect(broken.definitionError).toContain('#/nowhere');
});

test('findings name their place, eight at most', async () => {
  // Ten wrong items have to yield eight findings, counted from index 0.
  const { findings } = await audit({ items: { type: 'string' } }, Array(10).fill(0));
  expect(findings).toHaveLength(8);
  expect(findings[0]).toBe('输入/0 must be string');
  // With no schema there is nothing to object to, so the value passes but does not count as
  // verified.
  expect(await audit(undefined, 1)).toMatchObject({ passed: true, verified: false });
});

// A status is reported in its own spelling. The text 'false' is not the boolean, and neither a
// nested result nor the members of a list are searched.
test.each([
  [{ status: 'Timed Out', ok: false }, ['structuredContent.ok=false', 'structuredContent.status=Timed Out']],
  [{ ok: 'false', result: { status: 'failed' } }, []],
  [[{ ok: false }], []],
])('the outcome %j reports %j', (value, findings) => {
  expect(auditMcpMutationOutcome(value, false)).toMatchObject({ findings, passed: findings.length === 0 });
});
