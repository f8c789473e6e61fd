// What the shell's modules share for the life of the process. `start-up.ts` builds it.

import type { SecretStore } from '../base/secret-store.ts';
import type { BrowserOptions, SystemServices, UserFolders } from '../desktop/desktop.ts';
import type { KnownVersions } from '../tools/agent-tools.ts';
import type { AttachmentIntake } from './attachments/attachment-intake.ts';
import type { Network } from './browser/web-services.ts';
import type { DeepLinkInbox } from './deep-links.ts';
import type { Approvals } from './run-host/approvals.ts';
import type { QuestionCards } from './run-host/question-cards.ts';
import type { RunQueue } from './run-host/run-queue.ts';
import type { Services } from './services.ts';
import type { AppWindows } from './windows/app-windows.ts';
import type { FileDialogs } from './windows/file-dialogs.ts';

/** The world around the application. `main.ts` passes the real one. */
export interface ApplicationOptions {
  argv: string[];
  folders: UserFolders;
  browser: Omit<BrowserOptions, 'profile'>;
  network?: Network;
  pageFolder: string;
  system: SystemServices;
  openSecrets: () => Promise<SecretStore>;
  exit: (code: number) => void;
  /** By default the system's clock, looked at every 15 seconds. */
  automationClock?: { now: () => number; tickMs: number };
}

export interface Shell extends Services {
  options: ApplicationOptions;
  windows: AppWindows;
  dialogs: FileDialogs;
  deepLinks: DeepLinkInbox;
  attachments: AttachmentIntake;
  runs: RunQueue;
  approvals: Approvals;
  questionCards: QuestionCards;
  /** The manual compactions in progress, by task id. */
  contextCompactions: Map<string, AbortController>;
  /** What the model of each task has seen of its files, by task id. */
  knownVersions: Map<string, KnownVersions>;
  stopAutomationTimer?: () => void;
  /** Enters the quit checkpoint, whoever asks. */
  quit: () => void;
}
