/*
 * Builds small plans from short ids and checks how a tool call is matched to them. In the first
 * table, a call is given the action that it carries out, and then the actions planned before that
 * one are asked which of them the call must wait for. The second table compares two actions
 * without any call and asks whether the earlier one covers the later.
 */
import { expect, test } from 'vitest';
import type { ExecutionPlanAction } from '../../contracts/plans.ts';
import type { JsonObject } from '../../contracts/values.ts';
import { allows, awaitedAction, plannedActionOf } from './planned-actions.ts';
import { callOf } from './testing/tool-fixtures.ts';

const WRITERS: Record<string, string> = { md: 'write_workspace_file', docx: 'create_professional_document' };

/** An action by its tool, or by the file that it writes. */
function action(id: string): ExecutionPlanAction {
  // An id with a colon gives the tool and its file. Without one, the extension picks the tool:
  // "a.md" becomes write_workspace_file with the target "a.md". An id with no known extension,
  // like "run_workspace_command", is itself the tool.
  const [tool = '', target = id] = id.includes(':') ? id.split(':') : [WRITERS[id.split('.')[1] ?? ''] ?? id];
  const texts = { purpose: '', expectedOutcome: '', verification: '' };
  // An action whose id is just its tool gets no assertion, so it names no file.
  return { id, tool, resultAssertions: tool === id ? [] : [{ kind: 'artifact-path', target }], ...texts };
}

const analysis = 'run_statistical_analysis';
const overlay = 'overlay_geojson_polygons:c.geojson';

test.each<[string, string[], [tool: string, args: JsonObject], taken: string, awaited?: string]>([
  ['the second of two files', ['a.md', 'b.md'], ['write_workspace_file', { path: './B.md' }], 'b.md'],
  [
    'a file that names another',
    ['a.md', 'b.md'],
    ['write_workspace_file', { path: 'b.md', content: '见 a.md' }],
    'b.md',
  ],
  ['a document before a note', ['a.md', 'r.docx'], ['create_professional_document', { path: 'r.docx' }], 'r.docx'],
  [
    'a map before the layer that it reads',
    ['buffer_geojson:b.geojson', overlay],
    ['overlay_geojson_polygons', { inputPath: 'a.geojson', overlayPath: 'b.geojson', outputPath: 'c.geojson' }],
    overlay,
    'buffer_geojson:b.geojson',
  ],
  ['a report before its analysis', [analysis, 'a.md'], ['write_workspace_file', { path: 'a.md' }], 'a.md', analysis],
  [
    'a test before the change',
    ['a.md', 'run_workspace_command'],
    ['run_workspace_command', {}],
    'run_workspace_command',
    'a.md',
  ],
  [
    'the second of two analyses',
    [`${analysis}:outputs/a.png`, `${analysis}:outputs/b.png`],
    [analysis, { outputFiles: [{ path: 'b.png' }] }],
    `${analysis}:outputs/b.png`,
  ],
])('%s', (_name, ids, [tool, args], taken, awaited) => {
  const open = ids.map(action);
  const found = plannedActionOf(callOf(tool, args), open);
  expect(found?.id).toBe(taken);
  // Only the actions planned before the taken one count as earlier. For the first action of a plan
  // the slice is empty, so nothing can be awaited.
  expect(awaitedAction(callOf(tool, args), open.slice(0, ids.indexOf(taken)))?.id).toBe(awaited);
});

// The last row compares two actions that name no file: with no targets on either side, the later
// one is allowed.
test.each([
  ['a.md', 'a.md', true],
  ['a.md', 'b.md', false],
  ['a.md', 'write_workspace_file', false],
  ['write_workspace_file', 'write_workspace_file', true],
])('%s allows %s: %s', (earlier, later, isAllowed) => expect(allows(action(earlier), action(later))).toBe(isAllowed));
