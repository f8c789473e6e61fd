/*
 * Reads a PDF or Office document, whole or in part, from the workspace or from the task's
 * attachments. documentTarget turns the arguments into one path for opening and another for
 * reporting: the reader gets the first, while the output, the remembered read and the detail line
 * use the second or the attachment's name. The target is settled before the other options are
 * looked at, and the read is remembered after the reader has succeeded.
 */
import { lstat } from 'node:fs/promises';
import { basename, isAbsolute, resolve } from 'node:path';
import { errorMessage } from '../../../../contracts/errors.ts';
import type { AttachmentRecord } from '../../../../contracts/task.ts';
import type { JsonObject } from '../../../../contracts/values.ts';
import { locateAttachment } from '../../../workspace/attachments.ts';
import { readProfessionalDocument } from '../../../workspace/document-reader.ts';
import { demandExisting, pathKey, resolveWorkspaceTarget, withForwardSlashes } from '../../../workspace/workspace.ts';
import { shownText } from '../../activity-card.ts';
import { stringArgument } from '../../arguments.ts';
import { defineTool, type ToolContext } from '../../define-tool.ts';
import { rememberRead } from '../../remembered-reads.ts';
import { flag, integer, list, objectSchema, text } from '../../schema.ts';

interface DocumentTarget {
  absolutePath: string;
  /** As the model gave it or the attachment stores it: a project file's absolute path is never reported. */
  reportedPath: string;
  attachment?: AttachmentRecord;
}

/**
 * The id picks a stored record, and the path comes from that record, so nothing the model writes
 * as a path has a part in it.
 */
async function attachmentTarget(attachmentId: string, { root, services }: ToolContext): Promise<DocumentTarget> {
  const attachment = services.authorizedAttachments?.find(({ id }) => id === attachmentId);
  if (!attachment) {
    throw new Error(`任务附件 ID 不存在或未获授权：${attachmentId}。请先调用 list_task_attachments 获取当前有效 ID。`);
  }
  const absolutePath = resolve(root, attachment.path);
  // The failure is wrapped so that the model can tell a known id whose file is gone from an
  // unknown id, which is refused above.
  const status = await demandExisting(attachment.name, lstat(absolutePath)).catch((error: unknown) => {
    throw new Error(`任务附件仍在登记中，但原始位置当前不可访问：${errorMessage(error)}`);
  });
  // Checked on the lstat result and ahead of locateAttachment, so an attachment that is a symbolic
  // link is refused even if it points to a readable document.
  if (!status.isFile()) throw new Error('已授权任务附件不是可读取的普通文件。');
  return { absolutePath: await locateAttachment(root, attachment.path), reportedPath: attachment.path, attachment };
}

async function authorizedTarget(path: string, { services }: ToolContext): Promise<DocumentTarget> {
  // Both sides go through pathKey so that they are compared in the same form. What gets opened is
  // the spelling from the authorised list, not the one the model gave.
  const key = pathKey(resolve(path));
  const absolutePath = services.authorizedAttachmentPaths?.find((authorized) => pathKey(authorized) === key);
  if (!absolutePath) {
    throw new Error(
      '绝对文档路径不在当前任务已授权附件清单中。请先调用 list_task_attachments，并优先使用 attachmentId。',
    );
  }
  // As with attachments chosen by id, lstat sees the link itself, so a link or folder on the list
  // is still refused.
  if (!(await demandExisting(basename(path), lstat(absolutePath))).isFile())
    throw new Error('已授权附件不是可读取的普通文件。');
  return { absolutePath, reportedPath: path };
}

async function documentTarget(args: JsonObject, context: ToolContext): Promise<DocumentTarget> {
  const attachmentId = stringArgument(args, 'attachmentId', false);
  const path = stringArgument(args, 'path', false);
  // The id wins if both are given: { attachmentId: 'paper', path: 'own.docx' } reads the
  // attachment and ignores the path.
  if (attachmentId) return attachmentTarget(attachmentId, context);
  if (!path) {
    throw new Error(
      'read_professional_document 必须提供 attachmentId 或 path。历史附件优先使用 list_task_attachments 返回的 attachmentId。',
    );
  }
  // Every absolute path must be on the authorised list, even one that points into the workspace;
  // project files are reached by relative path.
  if (isAbsolute(path)) return authorizedTarget(path, context);
  return { absolutePath: await resolveWorkspaceTarget(context.root, path), reportedPath: path };
}

/**
 * Omitted names stay undefined, which leaves the choice of sheets to the reader. One blank or
 * non-string name, as in ['A', ' '], rejects the whole list.
 */
function sheetNamesArgument({ sheetNames }: JsonObject): string[] | undefined {
  if (sheetNames === undefined) return undefined;
  if (Array.isArray(sheetNames) && sheetNames.every((name) => typeof name === 'string' && name.trim()))
    return sheetNames;
  throw new Error('sheetNames 必须是非空工作表名称数组。');
}

/** The reader checks the ranges, which depend on the document. */
function optionalNumber(value: unknown): number | undefined {
  if (value === undefined || value === null) return undefined;
  // Number() alone would turn [5] into 5 and [] into 0. NaN keeps such values from passing as real
  // numbers, while the string '7' still becomes 7.
  return typeof value === 'object' ? Number.NaN : Number(value);
}

function shownDocument({ path, attachmentId }: JsonObject): string {
  const id = shownText(attachmentId, '', 80);
  return shownText(path, id ? `任务附件 ${id}` : undefined);
}

export const readDocument = defineTool({
  name: 'read_professional_document',
  description:
    '分段深度读取项目空间中的、或当前任务任一轮次已授权的真实 PDF、DOCX、XLSX/XLSM、PPTX。附件使用 attachmentId（来自 list_task_attachments），项目文件使用 path。返回源文件 SHA-256，按页、段落、工作表或幻灯片组织的结构，正文及可提取的表格、公式和备注，以及警告和方法局限。不会执行公式、宏、嵌入对象或外部链接。长文档应按页、段落、幻灯片、工作表或表中的行分批读取。',
  parameters: objectSchema({
    attachmentId: text('list_task_attachments 返回的稳定附件 ID；读取附件时优先使用'),
    path: text('相对于项目空间的文档路径，或任务已授权附件清单中的精确绝对路径；与 attachmentId 二选一'),
    start: integer('起始的 PDF 页、DOCX 段落、PPTX 幻灯片或工作表行号，从 1 开始', { minimum: 1 }),
    end: integer('结束的页、段落、幻灯片或行（含）；工作表省略时最多返回 250 行', { minimum: 1 }),
    sheetNames: list(text(), '要读取的 XLSX/XLSM 工作表名称；默认读取全部', { minItems: 1, maxItems: 30 }),
    includeNotes: flag('是否读取 PPTX 演讲者备注，默认 true'),
    maxChars: integer('本次返回正文的字符上限，默认 120000', { minimum: 2_000, maximum: 200_000 }),
  }),
  card: (args) => ({ label: '深度读取 PDF / Office', kind: 'read', detail: `文档：${shownDocument(args)}` }),
  async run(args, context) {
    const { absolutePath, reportedPath, attachment } = await documentTarget(args, context);
    const options = {
      start: optionalNumber(args.start),
      end: optionalNumber(args.end),
      sheetNames: sheetNamesArgument(args),
      includeNotes: args.includeNotes !== false,
      maxChars: optionalNumber(args.maxChars),
    };
    const document = await readProfessionalDocument(absolutePath, options, context.signal);
    // Stored under the reported path, after the reader has returned, so a failed read leaves no
    // trace. A start of 2 marks a later part; 1 or no start counts as reading from the beginning.
    await rememberRead(context, reportedPath, {
      sha256: document.source.sha256,
      isLaterPart: options.start !== undefined && options.start > 1,
    });
    const { format, title, itemCount, itemLabel, structure, truncated, warnings, limitations } = document;
    // The keys after the spread replace any of the same name from the reader, which keeps the
    // absolute path of a project file out of the output. For such a file attachmentId and name are
    // undefined, and JSON.stringify drops them.
    const source = {
      ...document.source,
      path: withForwardSlashes(reportedPath),
      attachmentId: attachment?.id,
      name: attachment?.name,
    };
    const extent = `${format.toUpperCase()}，共 ${itemCount} ${itemLabel}`;
    return {
      output: JSON.stringify({
        ok: true,
        source,
        format,
        title,
        itemCount,
        itemLabel,
        structure,
        content: document.text,
        truncated,
        warnings,
        limitations,
      }),
      label: '完成专业文档深度读取',
      detail: `已读取 ${attachment?.name ?? reportedPath}：${extent}${truncated ? '；本轮内容已按上限截断' : ''}。`,
      kind: 'read',
    };
  },
});
