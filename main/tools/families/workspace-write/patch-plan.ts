// A patch is checked and worked out whole before any file is touched.

import { asText, type JsonObject, trimmedText } from '../../../../contracts/values.ts';
import {
  decodeEditableText,
  type EncodedText,
  encodeText,
  normalizedRelative,
  readWorkspaceBuffer,
} from '../../../workspace/workspace.ts';
import { choiceValue, listValue, objectValue } from '../../arguments.ts';
import { contentSha256, existingFile, type PriorFileState } from '../../change-drafts.ts';
import { changedSinceRead, type KnownVersions } from '../../known-versions.ts';
import { workspaceRelativePath } from '../../tracked-write.ts';
import { exactReplace } from './exact-replace.ts';
import { exceedsTextLimit, MAX_TEXT_BYTES, refuseBrokenCharacters, refuseIsolationMarkers } from './written-text.ts';

export const OPERATION_TYPES = ['create', 'update', 'delete'] as const;
export const MAX_OPERATIONS = 20;
export const MAX_EDITS = 50;
const MAX_PATH_CHARS = 500;

/**
 * The state before is what was read while planning. The state after carries the encoded bytes for
 * writing and the plain text for the change record.
 */
export interface PlannedOperation {
  path: string;
  before: PriorFileState;
  /** Absent for a deletion. */
  after?: EncodedText & { text: string };
}

type Planner = (root: string, path: string, operation: JsonObject) => Promise<PlannedOperation>;

/**
 * planPatch uses the result, not the model's spelling, to find duplicates, to learn versions and
 * to name the file to be written.
 */
function operationPath(root: string, value: unknown): string {
  const path = normalizedRelative(trimmedText(value));
  if (!path || path.length > MAX_PATH_CHARS) throw new Error('结构化补丁 path 为空或过长。');
  return workspaceRelativePath(root, path);
}

/** The file, provided that it still is what the model last read. */
async function unchangedFile(root: string, path: string, expected: unknown, verb: string): Promise<Buffer> {
  // Lower-cased because the pattern and the comparison below both expect lower case, so a hash
  // given in capitals is accepted too.
  const expectedSha256 = trimmedText(expected).toLowerCase();
  if (!/^[0-9a-f]{64}$/.test(expectedSha256)) throw new Error(`${verb}“${path}”必须携带有效的 expectedSha256。`);
  const bytes = await readWorkspaceBuffer(root, path, MAX_TEXT_BYTES);
  // The hash covers the raw bytes, so a changed encoding or line ending alone counts as a change.
  // The bytes returned are the very ones checked, and the caller needs no second read.
  if (contentSha256(bytes) !== expectedSha256) {
    throw new Error(changedSinceRead(path, verb));
  }
  return bytes;
}

/**
 * The content is undefined if the bytes can't be decoded as editable text. An update refuses such
 * a file, whereas a deletion goes ahead.
 */
function stateOf(bytes: Buffer): PriorFileState {
  return { exists: true, content: decodeEditableText(bytes), bytes: bytes.length };
}

function applyEdit(path: string, content: string, value: unknown): string {
  const { oldText, newText, occurrence } = objectValue(value, `“${path}”包含无效编辑项。`);
  // Checked by type and not by truth, since an empty newText is valid and removes the passage.
  if (typeof oldText !== 'string' || typeof newText !== 'string') {
    throw new Error(`“${path}”的编辑项缺少 oldText 或 newText。`);
  }
  return exactReplace(content, oldText, newText, occurrence);
}

/**
 * Planners read and check but write nothing. The Record type makes the compiler demand a planner
 * for each entry in OPERATION_TYPES.
 */
const PLANNERS: Record<(typeof OPERATION_TYPES)[number], Planner> = {
  async create(root, path, operation) {
    const after = asText(operation.content);
    if (!after) throw new Error(`创建“${path}”时必须提供非空 content。`);
    if (exceedsTextLimit(after)) throw new Error(`创建“${path}”的内容超过 2 MB。`);
    const before = await existingFile(root, path, 'binary');
    if (before.exists) throw new Error(`无法创建“${path}”：文件已经存在，请重新读取后使用 update。`);
    // A new file has no earlier bytes whose encoding could be kept, so an empty buffer stands in
    // for them.
    return { path, before, after: { text: after, ...encodeText(after, Buffer.alloc(0)) } };
  },

  async update(root, path, operation) {
    const existing = await unchangedFile(root, path, operation.expectedSha256, '更新');
    const before = stateOf(existing);
    if (before.content === undefined) {
      throw new Error(
        `“${path}”不是有效 UTF-8 文本，不能使用结构化文本补丁。Office 文件可用 run_workspace_command 运行脚本，直接替换其中的文字。`,
      );
    }
    const edits = listValue(operation.edits, 1, MAX_EDITS, `更新“${path}”必须提供 1–50 项 edits。`);
    // Each edit works on the result of the one before, and matches are counted in that text. On 'a
    // b', replacing a with b and then b with c fails, because the second edit finds two matches in
    // 'b b'.
    const after = edits.reduce<string>((content, edit) => applyEdit(path, content, edit), before.content);
    // Edits can cancel each other out, such as a to b and back again; a patch without effect is
    // refused.
    if (after === before.content) throw new Error(`“${path}”的结构化补丁没有产生实际变化。`);
    refuseBrokenCharacters(path, existing, after);
    const encoded = encodeText(after, existing);
    // Measured after encoding, because the size on disk depends on the encoding kept from the
    // existing file.
    if (encoded.bytes.length > MAX_TEXT_BYTES) throw new Error(`更新后的“${path}”超过 2 MB。`);
    return { path, before, after: { text: after, ...encoded } };
  },

  async delete(root, path, operation) {
    return { path, before: stateOf(await unchangedFile(root, path, operation.expectedSha256, '删除')) };
  },
};

/**
 * Operations are planned one at a time, and the first that fails rejects the whole patch, at a
 * point where no file has been written.
 */
export async function planPatch(root: string, operations: unknown, known?: KnownVersions): Promise<PlannedOperation[]> {
  const plan: PlannedOperation[] = [];
  for (const value of listValue(operations, 1, MAX_OPERATIONS, '结构化补丁必须包含 1–20 项操作。')) {
    const operation = objectValue(value, '结构化补丁操作格式无效。');
    const type = choiceValue(OPERATION_TYPES, operation.type, '结构化补丁 type 仅支持 create、update、delete。');
    const path = operationPath(root, operation.path);
    // Case is ignored, so A.txt and a.txt count as one file, as they are on many file systems.
    // Each planner starts from the file on disk, so a second operation on the same file wouldn't
    // see the result of the first.
    if (plan.some((earlier) => earlier.path.toLowerCase() === path.toLowerCase())) {
      throw new Error(`同一补丁不能重复操作文件“${path}”。`);
    }
    const planned = await PLANNERS[type](root, path, operation);
    // The earlier text is passed along for comparison and is undefined for a new file. A deletion
    // writes no text and skips the check.
    if (planned.after) refuseIsolationMarkers(path, planned.before.content, planned.after.text);
    // Whoever can name a file's hash has seen that version, be it in an earlier turn.
    if (planned.before.exists) known?.learn(path, trimmedText(operation.expectedSha256));
    plan.push(planned);
  }
  return plan;
}
