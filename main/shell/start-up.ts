/*
 * Brings the application up in a fixed order: claim the single instance, load services and browser
 * side by side, join them into the shell, then open it to requests, links and queued runs. A
 * process that doesn't get the lock exits before it builds anything. Second starts that arrive
 * early wait on a promise which resolves with the finished shell, so they never see a half-built
 * one.
 */
import { join } from 'node:path';
import { AppBrowser, singleInstance } from '../desktop/desktop.ts';
import { loadHttpClient } from '../providers/provider-network.ts';
import { AttachmentIntake } from './attachments/attachment-intake.ts';
import { startAutomationTimer } from './automations/automations.ts';
import { connectBrowser } from './browser/connect-browser.ts';
import { DeepLinkInbox, deepLinkFromArgv } from './deep-links.ts';
import { createQuit } from './run-host/quit-checkpoint.ts';
import { registerIpc } from './requests/register-ipc.ts';
import { Approvals } from './run-host/approvals.ts';
import { QuestionCards } from './run-host/question-cards.ts';
import { createRunQueue } from './run-host/run-host.ts';
import { buildServices, initializeServices, type Services } from './services.ts';
import type { ApplicationOptions, Shell } from './shell.ts';
import { unwaited } from './unwaited.ts';
import { AppWindows } from './windows/app-windows.ts';
import { FileDialogs } from './windows/file-dialogs.ts';

const QUIT_SIGNALS = ['SIGTERM', 'SIGINT', 'SIGHUP'] as const;

function assembleShell(options: ApplicationOptions, services: Services, windows: AppWindows): Shell {
  const { store, runJournal } = services;
  // The shell and its run queue need each other, so the queue gets a function. `shell` is a
  // `const` assigned below: calling the function before the literal is complete would throw a
  // ReferenceError.
  const runs = createRunQueue(services, () => shell);
  const shell: Shell = {
    ...services,
    options,
    windows,
    dialogs: new FileDialogs(options, windows),
    deepLinks: new DeepLinkInbox(windows),
    attachments: new AttachmentIntake(store, options.folders.userData),
    runs,
    approvals: new Approvals({ store, runJournal, windows, onParked: () => runs.pump() }),
    questionCards: new QuestionCards({ store, onParked: () => runs.pump() }),
    contextCompactions: new Map(),
    knownVersions: new Map(),
    quit: createQuit(() => shell),
  };
  // Read at each call, so a changed setting holds for the next window that closes.
  windows.closeBehavior = () => store.publicSettings().windowCloseBehavior;
  windows.onAllClosed = shell.quit;
  connectBrowser(shell);
  services.automationRegistry.onChange = (records) => windows.sendToMainWindow('automationEvent', records);
  return shell;
}

/** Starts the application, or hands the command line to the instance that already runs. */
export async function startApplication(options: ApplicationOptions): Promise<void> {
  const { userData } = options.folders;
  let announceStart: (shell: Shell) => void = () => undefined;
  // A promise's executor runs at once, so `announceStart` already is the resolver when the next
  // line runs.
  const started = new Promise<Shell>((resolve) => (announceStart = resolve));
  // Stays false until a run queue exists to ask; replaced once the shell is assembled.
  let isQuitting = () => false;
  const showSecondStart = async (argv: string[]) => {
    const { windows, deepLinks } = await started;
    await windows.focusMainWindow();
    deepLinks.receive(deepLinkFromArgv(argv));
  };
  // The callback's result says whether this instance takes the second start. It refuses while
  // quitting, and otherwise answers at once and leaves the showing to the background.
  const lock = await singleInstance(userData, options.argv, (argv) => {
    if (isQuitting()) return false;
    unwaited('Failed to take a second start', showSecondStart(argv));
    return true;
  });
  if (!lock) return options.exit(0);

  // The browser takes longest, so it starts beside the services; it shows nothing until they are ready.
  const browser = new AppBrowser({
    ...options.browser,
    profile: join(userData, 'app-browser'),
    pageFolder: options.pageFolder,
  });
  const windows = new AppWindows(browser);
  const loadServices = async () => {
    // The secrets are opened before anything is built, since several constructors take them.
    const services = buildServices(options, await options.openSecrets(), (event) =>
      windows.broadcast('terminalEvent', event),
    );
    await initializeServices(services);
    return services;
  };
  // All three must succeed; the first failure rejects the whole start.
  const [services] = await Promise.all([loadServices(), browser.start(), loadHttpClient()]);

  const shell = assembleShell(options, services, windows);
  isQuitting = () => shell.runs.isClosed;
  // With a listener in place Node no longer ends the process itself on these signals, so `quit`
  // has to see to it.
  for (const signal of QUIT_SIGNALS) process.on(signal, shell.quit);
  registerIpc(shell, browser);
  shell.deepLinks.receive(deepLinkFromArgv(options.argv));
  await windows.focusMainWindow();
  // Queued runs start only now, when the request handlers are registered and the main window has
  // been focused.
  shell.runs.pump();
  shell.stopAutomationTimer = startAutomationTimer(shell);
  // Releases the second starts that have been waiting since the lock was taken.
  announceStart(shell);
  if (!options.browser.headless) unwaited('Failed to register the link scheme', options.system.registerScheme());
}
