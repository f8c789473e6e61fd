import type { DesktopBridge } from '../../../contracts/bridge.ts';
import { useShell } from '../../shell/shell-context.ts';

interface HandOverTexts {
  /** For a failure without a message. */
  failed: string;
  /** For a page without the desktop. */
  demo: string;
}

const deliverableTexts: HandOverTexts = { failed: '打开成果失败', demo: '桌面版可打开真实项目成果' };

/** Hands paths of a task's folder to the system. Whatever goes wrong shows as a toast. */
export function useWorkspacePaths(taskId: string) {
  const shell = useShell();
  const handOver = (
    path: string,
    { failed, demo }: HandOverTexts,
    request: (bridge: DesktopBridge) => Promise<string>,
  ) => {
    const work = async () => {
      if (!window.quillfen) return shell.showToast(demo);
      const systemError = await request(window.quillfen);
      if (systemError) throw new Error(systemError);
    };
    void shell.attemptOnDeliverable(path, taskId, work, failed);
  };
  return {
    open: (path: string, texts = deliverableTexts) => handOver(path, texts, (bridge) => bridge.openPath(path, taskId)),
    reveal: (path: string, texts = deliverableTexts) =>
      handOver(path, texts, (bridge) => bridge.revealPath(path, taskId)),
    openWorkspace: (texts: HandOverTexts) => handOver('.', texts, (bridge) => bridge.openTaskWorkspace(taskId)),
  };
}
