/*
 * Reads from environment variables how commands are to be run. Nothing here reports a bad value,
 * so a slip in a variable shows only in the mode, network or limits that come out.
 */
import { oneOf, trimmedText } from '../../../contracts/values.ts';

const BACKENDS = ['local-approved', 'docker-sandbox', 'remote-microvm'] as const;
const DEFAULT_IMAGE = 'python:3.12-slim-bookworm';

export type ExecutionBackend = (typeof BACKENDS)[number];

export interface ExecutionBackendConfig {
  mode: ExecutionBackend | 'auto';
  dockerImage: string;
  dockerNetwork: 'none' | 'bridge';
  dockerMemory: string;
  dockerCpus: string;
  remoteEndpoint?: string;
}

/** A value that doesn't match gives way to the default. */
export function executionBackendConfig(env = process.env): ExecutionBackendConfig {
  // The forms passed in are anchored at both ends, so a match is the whole text: "4G" passes,
  // while "4gb" gives undefined and leaves the memory at "2g".
  const matching = (value: string | undefined, form: RegExp) => form.exec(trimmedText(value))?.[0];
  return {
    mode: oneOf(BACKENDS, trimmedText(env.QUILLFEN_EXECUTION_BACKEND), 'auto'),
    dockerImage: trimmedText(env.QUILLFEN_DOCKER_IMAGE) || DEFAULT_IMAGE,
    dockerNetwork: env.QUILLFEN_DOCKER_NETWORK === 'bridge' ? 'bridge' : 'none',
    dockerMemory: matching(env.QUILLFEN_DOCKER_MEMORY, /^\d+[bkmg]?$/i) ?? '2g',
    dockerCpus: matching(env.QUILLFEN_DOCKER_CPUS, /^\d+(\.\d+)?$/) ?? '2',
    remoteEndpoint: trimmedText(env.QUILLFEN_REMOTE_EXECUTOR_URL) || undefined,
  };
}
