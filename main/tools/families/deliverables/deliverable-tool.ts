import type { ArtifactType } from '../../../../contracts/task.ts';
import type { JsonObject } from '../../../../contracts/values.ts';
import type { WorkspaceWriteResult } from '../../../../contracts/workspace.ts';
import type { OutputInput } from '../../../outputs/office-files.ts';
import { shownText } from '../../activity-card.ts';
import { stringArgument } from '../../arguments.ts';
import { artifactDraft } from '../../artifacts.ts';
import { binaryChange, existingFile, textChange } from '../../change-drafts.ts';
import { type AgentTool, defineTool } from '../../define-tool.ts';
import { text } from '../../schema.ts';
import { trackedChange, trackedWrite, workspaceRelativePath } from '../../tracked-write.ts';

/** An SVG comes back with its text, for the diff. */
type Written = WorkspaceWriteResult & { content?: string };

interface Deliverable<Result> extends Pick<AgentTool, 'name' | 'description' | 'parameters'> {
  /** What the labels call it. */
  noun: string;
  type: ArtifactType;
  create(root: string, input: OutputInput): Promise<Result>;
  /** What the model learns beyond path and size. The file itself never travels back. */
  report(result: Result): JsonObject;
  /** For the activity's detail. */
  counts(result: Result): string;
}

export function targetPath(extension: string): JsonObject {
  return text(`项目空间内以 ${extension} 结尾的目标路径`);
}

/** A tool that has an engine write one file, inside one change set. The engine checks all arguments but the path. */
export function deliverableTool<Result extends Written>(deliverable: Deliverable<Result>): AgentTool {
  const { name, description, parameters, noun, type } = deliverable;
  return defineTool({
    name,
    description,
    parameters,
    card: (args) => ({ label: `生成可编辑${noun}`, kind: 'write', detail: `目标：${shownText(args.path)}` }),
    async prepare(args, { root }) {
      const path = workspaceRelativePath(root, stringArgument(args, 'path'));
      // An earlier SVG previews as an image, so none of these files has an old text to compare with.
      return { input: { ...args, path }, before: await existingFile(root, path, 'binary') };
    },
    async run({ input, before }, { root, services }) {
      const { result, tracking } = await trackedWrite([input.path], services, () => deliverable.create(root, input));
      const { path, bytes, content } = result;
      const change =
        content === undefined ? binaryChange(path, before.exists, bytes) : textChange(path, before, content);
      return {
        output: JSON.stringify({ ok: true, path, bytes, ...deliverable.report(result) }),
        label: `完成可编辑${noun}`,
        detail: `已生成 ${path}（${deliverable.counts(result)}，${bytes} B）。`,
        kind: 'write',
        artifact: artifactDraft(path, type),
        change: trackedChange(tracking, change),
      };
    },
  });
}
