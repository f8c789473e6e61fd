/*
 * Replaces or creates one text file in two stages. The refusals stand in prepare, which resolves
 * the path, loads what is there now, checks the new content against it and encodes it like the
 * existing file. What it returns is all that run needs to write the bytes within trackedWrite and
 * to describe the result as output, artifact and change.
 */
import { asText } from '../../../../contracts/values.ts';
import { encodeText, readTextBeginning, writeWorkspaceBuffer } from '../../../workspace/workspace.ts';
import { shownText } from '../../activity-card.ts';
import { stringArgument } from '../../arguments.ts';
import { artifactDraft } from '../../artifacts.ts';
import { existingFile, textChange } from '../../change-drafts.ts';
import { defineTool } from '../../define-tool.ts';
import { objectSchema, text } from '../../schema.ts';
import { trackedChange, trackedWrite, workspaceRelativePath } from '../../tracked-write.ts';
import { exceedsTextLimit, refuseBrokenCharacters, refuseIsolationMarkers } from './written-text.ts';

export const writeWorkspaceFile = defineTool({
  name: 'write_workspace_file',
  description:
    '把一份完整的 UTF-8 文本成果写入项目空间，适用于 Markdown、CSV、JSON、GeoJSON、代码、LaTeX、BibTeX 等文本格式，单次不超过 2 MB。同名文件会被整体覆盖，并保持原来的编码；局部修改请改用 apply_workspace_patch。供用户用 Excel 打开的表格请改用 create_data_workbook；用户指定要 CSV 时，content 以 \\uFEFF 开头，否则 Excel 会把中文显示为乱码。只有本工具成功返回后，才能声称文件已经创建。',
  parameters: objectSchema(
    {
      path: text('相对于项目空间的目标路径，须带合适的扩展名'),
      content: text('完整的文件内容；不得缩写、省略或用占位符代替'),
    },
    ['path', 'content'],
  ),
  card: (args) => ({ label: '写入项目成果', kind: 'write', detail: `目标：${shownText(args.path)}` }),
  // Size is checked on the content as UTF-8, before encoding: 1.5 million ASCII characters pass,
  // though an existing UTF-16 file then grows to about 3 MB.
  async prepare(args, { root }) {
    const givenPath = stringArgument(args, 'path');
    const content = asText(args.content);
    if (!content) throw new Error('写入内容为空，已拒绝创建占位文件。');
    if (exceedsTextLimit(content)) throw new Error('单次文本写入不能超过 2 MB。');
    const path = workspaceRelativePath(root, givenPath);
    const before = await existingFile(root, path);
    refuseIsolationMarkers(path, before.content, content);
    const existing = await readTextBeginning(root, path);
    refuseBrokenCharacters(path, existing, content);
    return { path, content, before, encoded: encodeText(content, existing) };
  },
  // The reported size counts the encoded bytes, while the change compares the texts. An undefined
  // encoding drops out of the JSON.
  async run({ path, content, before, encoded: { bytes, encoding } }, { root, services }) {
    const { result, tracking } = await trackedWrite([path], services, () => writeWorkspaceBuffer(root, path, bytes));
    return {
      output: JSON.stringify({ ok: true, path: result.path, bytes: result.bytes, encoding }),
      label: '完成项目成果写入',
      detail: `已写入 ${result.path}（${result.bytes} B）。`,
      kind: 'write',
      artifact: artifactDraft(result.path),
      change: trackedChange(tracking, textChange(result.path, before, content)),
    };
  },
});
