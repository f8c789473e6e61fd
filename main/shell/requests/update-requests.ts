import { join } from 'node:path';
import { appFolder } from '../../base/app-folder.ts';
import { appVersion } from '../../base/app-version.ts';
import { demand } from '../demand.ts';
import type { Shell } from '../shell.ts';
import type { UpdateService } from '../updater/updater.ts';
import type { SomeRequests } from './handlers.ts';

const STILL_AT_WORK = '仍有任务或终端命令正在运行、排队、等待审批或等待回答，请先完成或停止后再安装更新。';

async function createUpdateService({ options, windows, quit }: Shell): Promise<UpdateService> {
  const { UpdateService } = await import('../updater/updater.ts');
  return new UpdateService({
    // Quillfen runs from its build tree. Only a signed installer could open the gate, and none is built.
    isPackaged: false,
    platform: process.platform,
    currentVersion: appVersion,
    executablePath: process.execPath,
    configPath: join(appFolder, 'app-update.yml'),
    downloadFolder: join(options.folders.userData, 'pending-update'),
    emit: (snapshot) => windows.broadcast('updateEvent', snapshot),
    quit,
  });
}

/** A run that waits for an approval or an answer is still held by the queue. */
function isAtWork({ runs, store, terminalManager }: Shell): boolean {
  return runs.size > 0 || store.queueOrder().length > 0 || terminalManager.hasActiveCommands();
}

export function updateRequests(shell: Shell) {
  let service: Promise<UpdateService> | undefined;
  const getUpdateService = () => (service ??= createUpdateService(shell));
  return {
    inspectUpdate: async () => (await getUpdateService()).inspect(),
    checkForUpdate: async () => (await getUpdateService()).check(),
    downloadUpdate: async () => (await getUpdateService()).download(),
    async installUpdate() {
      demand(!isAtWork(shell), STILL_AT_WORK);
      await (await getUpdateService()).install();
      return true as const;
    },
  } satisfies SomeRequests;
}
