import type { FileDialogOptions } from '../../contracts/window.ts';
import type { ApplicationOptions } from '../../main/shell/shell.ts';

/** What the harness tells the application's process, as JSON in its first argument. */
export interface TestSetup extends Pick<ApplicationOptions, 'folders' | 'pageFolder' | 'argv'> {
  browserArgs: string[];
  headless: boolean;
  /** The port of `startLocalSites`, which then plays the whole internet. */
  sitesPort?: number;
  /** Base64. Without a key there is no secure storage. */
  secretKey?: string;
  /** A file that holds the automations' present time as ISO text. Without one they go by the system's clock. */
  clockFile?: string;
}

/** What the application's process tells the harness. */
export type TestReport =
  | { kind: 'started' }
  | { kind: 'opened' | 'revealed'; target: string }
  /** Answered with `{ paths }`. */
  | { kind: 'dialog'; options: FileDialogOptions };
