// Files that leave or enter a web page. Only the user, on a page that is shown, may start either.

import { copyFile, mkdir, rm } from 'node:fs/promises';
import { basename, join } from 'node:path';
import type { Protocol } from 'devtools-protocol';
import { errorMessage } from '../../../contracts/errors.ts';
import type { DevToolsSession } from '../devtools.ts';
import type { WebPage } from './web-page.ts';

export interface FileQuestions {
  chooseSaveFile(suggestedName: string): Promise<string | undefined>;
  chooseFiles(allowsSeveral: boolean): Promise<string[]>;
}

/**
 * Uploads and downloads share `ask`, so an open question of either kind turns the other away.
 * Downloads are written to `folder` under their guid while the user chooses, and copied out
 * afterwards.
 */
export class FileTransfers {
  /**
   * Keyed by download guid; `receive` adds the entry and removes it once the download has ended.
   */
  private readonly downloadEndings = new Map<string, (isComplete: boolean) => void>();
  /** One question at a time, however many a page provokes. */
  private isAsking = false;

  constructor(
    private readonly browser: DevToolsSession,
    /** Downloads wait here until the user has said where they go. */
    private readonly folder: string,
    private readonly questions: FileQuestions,
  ) {}

  async start(pageOfFrame: (frameId: string) => WebPage | undefined): Promise<void> {
    // Clears what an earlier run left behind.
    await rm(this.folder, { recursive: true, force: true });
    await mkdir(this.folder, { recursive: true });
    this.browser.on('Browser.downloadWillBegin', (download) => {
      this.receive(download, pageOfFrame(download.frameId)).catch((error) =>
        console.error('Failed to clear a download', error),
      );
    });
    this.browser.on('Browser.downloadProgress', ({ guid, state }) => {
      // Any state but `inProgress` is final, and only `completed` counts as success.
      if (state !== 'inProgress') this.downloadEndings.get(guid)?.(state === 'completed');
    });
    // Sent after both listeners are in place, so that no event is missed. `allowAndName` names
    // each file by its guid, which is where `receive` looks for it.
    await this.browser.send('Browser.setDownloadBehavior', {
      behavior: 'allowAndName',
      downloadPath: this.folder,
      eventsEnabled: true,
    });
  }

  serveUploads(page: WebPage, session: DevToolsSession): void {
    const choose = async ({ mode, backendNodeId }: Protocol.Page.FileChooserOpenedEvent) => {
      const files = await this.ask(page, () => this.questions.chooseFiles(mode === 'selectMultiple'));
      // Without a choice the page's file input stays as it was.
      if (files?.length) session.post('DOM.setFileInputFiles', { files, backendNodeId });
    };
    session.on('Page.fileChooserOpened', (chooser) => {
      choose(chooser).catch((error) => console.error('Failed to choose a file for a web page', error));
    });
  }

  private async ask<Answer>(page: WebPage | undefined, question: () => Promise<Answer>): Promise<Answer | undefined> {
    // A refused question gives `undefined`, which callers treat like a cancelled one.
    if (!page?.isShown || this.isAsking) return undefined;
    this.isAsking = true;
    // Frees the turn even when the question rejects; otherwise nothing could be asked again.
    return question().finally(() => (this.isAsking = false));
  }

  private async receive(
    { guid, suggestedFilename }: Protocol.Browser.DownloadWillBeginEvent,
    page?: WebPage,
  ): Promise<void> {
    // Registered before the first await, because the download may end while the user is still
    // choosing.
    const ended = new Promise<boolean>((resolve) => this.downloadEndings.set(guid, resolve));
    const waitingFile = join(this.folder, guid);
    try {
      // The page suggests the name, so folders are cut off: `../../a.txt` becomes `a.txt`.
      const target = await this.ask(page, () => this.questions.chooseSaveFile(basename(suggestedFilename)));
      if (!target) return;
      if (!(await ended)) throw new Error('传输已中断。');
      await copyFile(waitingFile, target);
      page?.emit({ kind: 'notice', text: `已下载：${basename(target)}`, isFailure: false });
    } catch (error) {
      page?.emit({ kind: 'notice', text: `下载失败：${errorMessage(error)}`, isFailure: true });
    } finally {
      // Runs on every way out. After a declined question it stops the transfer, whose final state
      // then settles `ended`; the waiting file is removed only after that, when the browser no
      // longer writes to it.
      this.browser.post('Browser.cancelDownload', { guid });
      await ended;
      this.downloadEndings.delete(guid);
      await rm(waitingFile, { force: true });
    }
  }
}
