import type { ChangeOperation } from '../../../contracts/task.ts';

export const MAX_TRANSACTION_FILES = 32;

export interface ChangeCaptureEntry {
  path: string;
  existed: boolean;
  beforeSha256?: string;
  beforeBytes: number;
  backupFile?: string;
}

/** What `begin` gives and the caller hands back unchanged. */
export interface ChangeCapture {
  transactionId: string;
  workspaceRoot: string;
  /** The folder that holds the copies. */
  directory: string;
  createdAt: string;
  entries: ChangeCaptureEntry[];
}

export interface ManifestEntry extends ChangeCaptureEntry {
  /** Only for a file that changed. */
  operation?: ChangeOperation;
  afterSha256?: string;
  afterBytes?: number;
}

export interface ChangeManifest {
  version: 1;
  transactionId: string;
  workspaceRoot: string;
  createdAt: string;
  completedAt?: string;
  entries: ManifestEntry[];
}

/** One change to undo. An absent hash stands for a file that does not exist. */
export interface ChangeReference {
  transactionId: string;
  path: string;
  operation: ChangeOperation;
  beforeSha256?: string;
  afterSha256?: string;
}

export interface TrackedChange extends ChangeReference {
  beforeBytes: number;
  afterBytes: number;
  reversible: true;
  reviewStatus: 'pending';
}

export interface RevertOutcome {
  paths: string[];
  alreadyReverted: string[];
}
