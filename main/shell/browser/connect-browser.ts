import { join } from 'node:path';
import { clamp } from '../../../contracts/values.ts';
import type { Shell } from '../shell.ts';

const MAX_SCALE_FACTOR = 4;

/** Gives the web browser and the controller their way to the user, once there are windows. */
export function connectBrowser({ webBrowser, researchBrowser, windows, dialogs, options }: Shell): void {
  researchBrowser.onState = (state) => windows.sendToMainWindow('controlledBrowserState', state);
  webBrowser.host = {
    async deviceScaleFactor() {
      // A window that is just loading has no answer; pages are then drawn at the plain resolution.
      const ratio = await windows.mainWindow?.run<number>('devicePixelRatio').catch(() => undefined);
      return clamp(ratio ?? 1, 1, MAX_SCALE_FACTOR);
    },
    chooseSaveFile: (name) =>
      dialogs.chooseSaveFile({ title: '保存下载的文件', defaultPath: join(options.folders.documents, name) }),
    async chooseFiles(allowsSeveral) {
      const question = { title: '选择要上传到网页的文件' };
      return allowsSeveral
        ? dialogs.chooseFiles(question)
        : [await dialogs.chooseFile(question)].filter((path) => path !== undefined);
    },
  };
}

/** A task's page outlives its panel, but not its task. */
export function closePagesOfDeletedTasks({ researchBrowser, store }: Shell): Promise<void> {
  return researchBrowser.closeAll((taskId) => !store.getTask(taskId));
}
