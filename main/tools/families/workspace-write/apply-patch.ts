/*
 * Turns the model's list of file operations into a checked plan and then carries it out on disk.
 * prepare has planPatch work out the plan, so an invalid operation stops the call before anything
 * is written. run takes the finished plan, performs it inside trackedWrite and combines the
 * tracking it gets back with the planned states before and after into the change records.
 */
import type { FileChangeDraft } from '../../../../contracts/tools.ts';
import { deleteWorkspaceFile, writeWorkspaceBuffer } from '../../../workspace/workspace.ts';
import { shownCount } from '../../activity-card.ts';
import { deletedChange, textChange } from '../../change-drafts.ts';
import { defineTool } from '../../define-tool.ts';
import { choice, integer, list, objectSchema, text } from '../../schema.ts';
import { trackedChange, trackedWrite } from '../../tracked-write.ts';
import { MAX_EDITS, MAX_OPERATIONS, OPERATION_TYPES, type PlannedOperation, planPatch } from './patch-plan.ts';

const editSchema = objectSchema(
  {
    oldText: text('要替换的原文，必须与当前文件逐字一致，不能为空'),
    newText: text('替换后的文本，可以为空'),
    occurrence: integer('替换第几处匹配，从 1 开始；省略时 oldText 必须恰好出现一次', { minimum: 1 }),
  },
  ['oldText', 'newText'],
);

const operationSchema = objectSchema(
  {
    type: choice(OPERATION_TYPES, 'create 新建文件，update 精确替换，delete 删除文件'),
    path: text('项目空间内的相对路径'),
    content: text('create 时的完整 UTF-8 内容'),
    expectedSha256: text('update 和 delete 必填：read_workspace_file 返回的 64 位 SHA-256'),
    edits: list(editSchema, 'update 时依次应用的精确替换', { minItems: 1, maxItems: MAX_EDITS }),
  },
  ['type', 'path'],
);

async function performOperations(root: string, plan: PlannedOperation[]): Promise<void> {
  // Each write is awaited before the next begins, so files change in plan order, and an error ends
  // the loop and passes to trackedWrite.
  for (const { path, after } of plan) {
    // The test is on the object and not on its text, so an update that leaves a file empty is
    // still a write and not a deletion.
    await (after ? writeWorkspaceBuffer(root, path, after.bytes) : deleteWorkspaceFile(root, path));
  }
}

function changeOf({ path, before, after }: PlannedOperation): FileChangeDraft {
  return after ? textChange(path, before, after.text) : deletedChange(path, before);
}

export const applyWorkspacePatch = defineTool({
  name: 'apply_workspace_patch',
  description:
    '以可审查、可撤销的结构化补丁修改项目空间中的文本文件，并保持其原来的编码；一次调用可新建、精确替换或删除最多 20 个文件，任一项校验失败则全部不写入。更新和删除必须携带 read_workspace_file 返回的 SHA-256，以免覆盖用户此后的修改。局部修改应优先使用本工具，不要为小改动重写整个文件。小改动请在答复中写明原文和新文：之后的对话看不到工具结果，用户要改回时以此为据；用户也可以在“变更”面板中撤销。',
  parameters: objectSchema(
    {
      operations: list(operationSchema, '按顺序执行的文件操作，每个文件只能出现一次', {
        minItems: 1,
        maxItems: MAX_OPERATIONS,
      }),
    },
    ['operations'],
  ),
  card: (args) => ({ label: '应用可撤销结构化补丁', kind: 'write', detail: `变更项：${shownCount(args.operations)}` }),
  prepare: (args, { root, services }) => planPatch(root, args.operations, services.knownVersions),
  async run(plan, { root, services }) {
    const paths = plan.map(({ path }) => path);
    // trackedWrite gets the paths of the whole plan up front and the writing as a callback, so it
    // knows which files are concerned before the first one changes.
    const { tracking } = await trackedWrite(paths, services, () => performOperations(root, plan));
    const changes = plan.map((operation) => trackedChange(tracking, changeOf(operation)));
    // changes was mapped from plan in order, so the same index finds the matching operation. A
    // deletion has no encoding, and the key is dropped from the JSON.
    const files = changes.map(({ path, operation, beforeSha256, afterSha256 }, index) => ({
      path,
      operation,
      encoding: plan[index]?.after?.encoding,
      beforeSha256,
      afterSha256,
    }));
    return {
      output: JSON.stringify({ ok: true, transactionId: changes[0]?.transactionId, files }),
      label: '完成可撤销结构化补丁',
      detail: `已原子校验并变更 ${plan.length} 个文件；可在“变更”面板逐项保留或安全撤销。`,
      kind: 'write',
      changes,
    };
  },
});
