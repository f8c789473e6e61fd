// Starts the real application in a process of its own, with its real window, and lets a test use it.

import { type ChildProcess, fork } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { once } from 'node:events';
import { join } from 'node:path';
import pageFolder from 'virtual:built-page';
import type { Browser, Page } from 'playwright-core';
import { expect, onTestFinished, vi } from 'vitest';
import type { Requests } from '../../contracts/bridge.ts';
import { isTerminalStatus, type Task } from '../../contracts/task.ts';
import type { FileDialogOptions } from '../../contracts/window.ts';
import { type ModelService, startModelService } from '../../main/testing/model-service.ts';
import { temporaryFolder } from '../../main/testing/temporary-folder.ts';
import { attachToPage, DEBUGGING_FLAG, PATIENCE } from './attach.ts';
import testMain from './test-main.ts?entry';
import type { TestReport, TestSetup } from './test-setup.ts';

const PROJECT_FOLDER = 'Documents/Quillfen Workspace';

export interface LaunchOptions {
  /** The model's replies. With a script, the scripted service is the active provider; without, the demo answers. */
  script?: Parameters<typeof startModelService>[0];
  /** Files of the project folder, by relative path. */
  files?: Record<string, string | Uint8Array>;
  env?: Record<string, string>;
  setup?: Partial<TestSetup>;
  /** Prepares the folders before the first start. */
  before?: (app: TestApp) => unknown;
}

export class TestApp {
  page!: Page;
  browser!: Browser;
  process!: ChildProcess;
  readonly workspace: string;
  readonly userData: string;
  /** What the application has asked the desktop to open or to reveal, and the dialogs that it has shown. */
  readonly opened: string[] = [];
  readonly revealed: string[] = [];
  readonly dialogs: FileDialogOptions[] = [];
  /** What main has written to its error console. */
  errorLog = '';
  readonly pageErrors: string[] = [];

  private readonly dialogAnswers: (string[] | undefined)[] = [];
  private readonly setup: TestSetup;

  constructor(
    readonly home: string,
    readonly model: ModelService,
    private readonly options: LaunchOptions,
  ) {
    this.workspace = join(home, PROJECT_FOLDER);
    this.userData = join(home, 'data');
    this.setup = {
      argv: [],
      folders: { home, documents: join(home, 'Documents'), userData: this.userData },
      pageFolder,
      headless: true,
      secretKey: randomBytes(32).toString('base64'),
      ...options.setup,
      browserArgs: [DEBUGGING_FLAG, ...(options.setup?.browserArgs ?? [])],
    };
  }

  /** Starts a process of the application; while one runs, this is a second start. */
  spawn(argv = this.setup.argv): ChildProcess {
    const env = { ...process.env, CODEX_HOME: join(this.home, '.codex'), ...this.options.env };
    const child = fork(testMain, [JSON.stringify({ ...this.setup, argv })], {
      env,
      execArgv: [],
      stdio: ['ignore', 'inherit', 'pipe', 'ipc'],
    });
    child.stderr?.setEncoding('utf8').on('data', (text: string) => (this.errorLog += text));
    child.on('message', (report: TestReport) => {
      if (report.kind === 'opened' || report.kind === 'revealed') this[report.kind].push(report.target);
      if (report.kind !== 'dialog') return;
      this.dialogs.push(report.options);
      child.send({ paths: this.dialogAnswers.length > 0 ? this.dialogAnswers.shift() : [] });
    });
    return child;
  }

  async start(): Promise<void> {
    this.process = this.spawn();
    await new Promise<void>((resolve, reject) => {
      this.process.on('message', ({ kind }: TestReport) => kind === 'started' && resolve());
      this.process.once('close', () => reject(new Error(`The application didn't start:\n${this.errorLog}`)));
    });
    await this.attach();
  }

  /** Finds the window again, as after the browser's death. */
  async attach(): Promise<void> {
    Object.assign(this, await attachToPage(join(this.userData, 'app-browser')));
    this.page.on('pageerror', (error) => this.pageErrors.push(error.stack ?? error.message));
    await this.page.locator('.titlebar').waitFor();
  }

  /** `SIGTERM` quits in order; `SIGKILL` is a crash. */
  async stop(signal: 'SIGTERM' | 'SIGKILL' = 'SIGTERM'): Promise<void> {
    if (!this.process || this.process.exitCode !== null || this.process.signalCode !== null) return;
    const exited = once(this.process, 'exit');
    this.process.kill(signal);
    await exited;
    await vi.waitFor(() => expect(this.browser?.isConnected()).toBeFalsy(), PATIENCE);
  }

  async restart(signal?: 'SIGTERM' | 'SIGKILL'): Promise<void> {
    await this.stop(signal);
    await this.start();
  }

  /** Makes a request through the page's bridge. The page's own state doesn't hear of the answer. */
  call<Name extends keyof Requests>(
    name: Name,
    ...args: Parameters<Requests[Name]>
  ): Promise<ReturnType<Requests[Name]>> {
    return this.page.evaluate(([name, args]) => Reflect.get(window, 'quillfen')[name](...args), [name, args] as [
      string,
      unknown[],
    ]);
  }

  /** What the user picks in the next file dialog; `undefined` plays a desktop without a dialog program. */
  answerNextDialog(paths: string[] | undefined): void {
    this.dialogAnswers.push(paths);
  }

  async task(taskId: string): Promise<Task> {
    const task = (await this.call('bootstrap')).tasks.find(({ id }) => id === taskId);
    if (!task) throw new Error(`There is no task ${taskId}.`);
    return task;
  }

  /** Waits until a task is as wanted; by default until its run has ended. */
  waitForTask(
    taskId: string,
    isWanted: (task: Task) => unknown = ({ status }) => isTerminalStatus(status),
  ): Promise<Task> {
    return vi.waitFor(
      async () => {
        const task = await this.task(taskId);
        if (!isWanted(task)) throw new Error(`The task is ${task.status}. ${task.lastError?.message ?? ''}`);
        return task;
      },
      { timeout: 90_000, interval: 50 },
    );
  }

  /** Sizes the page, as for a screenshot. The colour scheme counts only while the appearance follows the system. */
  async look(width: number, height: number, colorScheme: 'light' | 'dark' = 'light'): Promise<void> {
    await this.page.setViewportSize({ width, height });
    await this.page.emulateMedia({ colorScheme });
  }
}

/** The application ends with the test. An uncaught error in the page fails it. */
export async function launchApp(options: LaunchOptions = {}): Promise<TestApp> {
  const files = Object.entries(options.files ?? {}).map(([path, content]) => [`${PROJECT_FOLDER}/${path}`, content]);
  const app = new TestApp(temporaryFolder(Object.fromEntries(files)), await startModelService(options.script), options);
  onTestFinished(async ({ task }) => {
    await app.stop();
    await app.model.close();
    if (task.result?.state === 'fail' && app.errorLog) console.error(app.errorLog);
    expect(app.pageErrors).toEqual([]);
  });
  await options.before?.(app);
  await app.start();
  if (options.script) {
    await app.call('saveProvider', app.model.providerInput());
    await app.page.reload();
    await app.page.locator('.titlebar').waitFor();
  }
  return app;
}
