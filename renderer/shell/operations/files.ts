/*
 * Opens and locates files for the shell and queues attachments for a task's next turn. Requests go
 * to the desktop through window.quillfen; where that bridge is absent, most operations show a
 * toast or demo content instead. Work on deliverables runs through attemptOnDeliverable, which
 * swaps a raw error for a better reason if the task's state offers one. Queued attachments live in
 * nextTurnAttachments under the task's id.
 */
import { type AttachmentRecord, SAMPLE_PROJECT_ID, type Task } from '../../../contracts/task.ts';
import {
  attachmentLimitNotice,
  fileManagerLabel,
  hasSamePath,
  mergeAttachments,
  revertedFiles,
} from '../../kit/kit.ts';
import { demoMarkdownPreview } from '../demo/demo-task.ts';
import type { LibraryEntry } from '../library/library-index.ts';
import { findTask, selectShownTaskId } from '../state/selectors.ts';
import type { Basics } from './basics.ts';

const MARKDOWN_PATH = /\.(md|mdown)$/i;

/** The requests that open a path answer the system's error text, empty on success. */
async function opened(answer: Promise<string>): Promise<void> {
  const error = await answer;
  // Turns the error text into a rejection, so that the callers' error handling sees it and no
  // success toast follows.
  if (error) throw new Error(error);
}

/** Why a listed deliverable has no file, where the task knows better than "moved or deleted". */
function reasonForAbsence(task: Task | undefined, path: string): string | undefined {
  if (task && revertedFiles(task.changes).has(path)) return '该成果已撤销，文件已从项目中移除。';
  const isDraft = task?.artifacts.some((artifact) => artifact.path === path && artifact.status === 'draft');
  // An unknown task also ends here, and the caller then keeps the original error.
  if (task?.projectId !== SAMPLE_PROJECT_ID || !isDraft) return undefined;
  return '这是示例任务，成果没有实际文件。请新建任务，生成自己的成果。';
}

export function fileOperations(shell: Basics) {
  const { get, set } = shell.store;

  function showDemoFiles(): void {
    shell.openTool('files');
    shell.showToast('桌面版可打开真实成果文件');
  }

  // Answers true only if the viewer has taken the file; on false the caller goes on to open it by
  // other means.
  async function openInMarkdownViewer(path: string, taskId: string): Promise<boolean> {
    if (!MARKDOWN_PATH.test(path)) return false;
    const preview =
      (await window.quillfen?.readWorkspaceFile(path, taskId)) ?? demoMarkdownPreview(findTask(get(), taskId), path);
    // A file that can't be shown as text is left to the caller.
    if (preview.kind !== 'text') return false;
    set({ markdownPreview: { preview, taskId } });
    return true;
  }

  function attemptOnDeliverable(path: string, taskId: string, work: () => Promise<void>, failed = '打开成果失败') {
    return shell.attempt(failed, () =>
      work().catch((error: unknown) => {
        // Looked up only after the failure, from the state at that moment, so a change undone in
        // the meantime is taken into account.
        const reason = reasonForAbsence(findTask(get(), taskId), path);
        throw reason ? new Error(reason) : error;
      }),
    );
  }

  return {
    attemptOnDeliverable,
    openDeliverable: (path: string, taskId: string) =>
      attemptOnDeliverable(path, taskId, async () => {
        if (await openInMarkdownViewer(path, taskId)) return;
        if (window.quillfen) await opened(window.quillfen.openPath(path, taskId));
        else showDemoFiles();
      }),
    revealDeliverable: (path: string, taskId: string) =>
      attemptOnDeliverable(path, taskId, async () => {
        if (!window.quillfen) return showDemoFiles();
        await opened(window.quillfen.revealPath(path, taskId));
        shell.showToast(`已在${fileManagerLabel}中定位成果`);
      }),
    openProjectInFileManager: (path: string) =>
      shell.attempt('打开文件失败', async () => {
        if (window.quillfen) await opened(window.quillfen.openPath(path));
      }),
    openLibraryEntry: ({ path, taskId, source }: LibraryEntry, reveal: boolean) => {
      const bridge = window.quillfen;
      if (!bridge) return shell.showToast('请在桌面版打开文件');
      const open = async () => {
        // The two sources use different requests: an attachment passes the reveal flag along,
        // while a deliverable has one request for each action.
        if (source === '附件') await opened(bridge.openLibraryFile(path, taskId, reveal));
        else await opened(reveal ? bridge.revealPath(path, taskId) : bridge.openPath(path, taskId));
      };
      void attemptOnDeliverable(path, taskId, open, '打开文件失败');
    },
    addFilesToCurrentTask: () =>
      shell.attempt('添加文件失败', async () => {
        if (!window.quillfen) return shell.showToast('请在桌面版添加文件');
        // Fixed before the chooser opens, so the files go to this task even if another one is
        // shown by the time the user has chosen.
        const taskId = selectShownTaskId(get());
        if (!taskId) throw new Error('请先打开项目文件夹，再新建任务。');
        const chosen = await window.quillfen.chooseAttachments();
        if (chosen.length === 0) return;
        // Read after the chooser closes, so attachments queued while it was open are kept in the
        // merge.
        const queued = get().nextTurnAttachments[taskId] ?? [];
        const records = chosen.map((file) => ({ ...file, id: crypto.randomUUID() }));
        const { merged, isOverLimit } = mergeAttachments(queued, records);
        // Counts what the merge really added: 2 queued and 4 merged give 2, however many files
        // were chosen. At 0, either the limit or files already queued explain it.
        const added = merged.length - queued.length;
        shell.changeAttachments(taskId, () => merged);
        // Named, so that a different page opened in the meantime stays open.
        shell.closePage('library');
        if (added > 0) shell.showToast(`已将 ${added} 个文件加入当前任务输入框`);
        else if (isOverLimit) shell.showToast(attachmentLimitNotice, 'failure');
        else shell.showToast(`已在下一轮附件中：${chosen.map(({ name }) => name).join('、')}`);
      }),
    reuseAttachment: (taskId: string, attachment: AttachmentRecord) => {
      const queued = get().nextTurnAttachments[taskId] ?? [];
      if (hasSamePath(queued, attachment)) {
        return shell.showToast(`已在下一轮附件中：${attachment.name}`);
      }
      // The copy gets its own id, so it isn't confused with the attachment it was made from.
      shell.changeAttachments(taskId, (attachments) => [...attachments, { ...attachment, id: crypto.randomUUID() }]);
      shell.showToast(`已加入下一轮：${attachment.name}`);
    },
  };
}
