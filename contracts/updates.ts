// The state of online updates, as the update service hands it to pages.

export type UpdatePhase =
  'disabled' | 'idle' | 'checking' | 'up_to_date' | 'update_available' | 'downloading' | 'ready_to_install' | 'error';

export type BuildSignature = 'not_checked' | 'valid' | 'unsigned' | 'invalid' | 'publisher_mismatch';

export interface UpdateSnapshot {
  currentVersion: string;
  platform: string;
  packaged: boolean;
  /** A valid update configuration was read. */
  configured: boolean;
  /** The running program is signed by a configured publisher, so updating is unlocked. */
  ready: boolean;
  channel: string;
  phase: UpdatePhase;
  /** A sentence for the user. */
  message: string;
  publisherNames: string[];
  currentBuildSignature: BuildSignature;
  signatureVerification: 'required';
  metadataDigest: 'SHA-512';
  feedOrigin?: string;
  currentBuildPublisher?: string;
  /** Technical detail of the last failure. */
  error?: string;
  checkedAt?: string;
  availableVersion?: string;
  releaseDate?: string;
  releaseName?: string;
  releaseNotes?: string;
  percent?: number;
  transferred?: number;
  total?: number;
  bytesPerSecond?: number;
  downloadedFile?: string;
  downloadedSha256?: string;
}
