import type { ChangeCapture, TrackedChange } from '../../workspace/change-control.ts';
import { readWorkspaceBuffer, sha256OfBytes, writeWorkspaceBuffer } from '../../workspace/workspace.ts';
import type { BundleFile, ChangeServices } from './records.ts';
import { MAX_FILE_BYTES } from './input-files.ts';

async function writeAndReadBack(root: string, files: BundleFile[]): Promise<void> {
  // The manifest makes a folder a listed run. Written last, it can't vouch for results that a crash left out.
  const manifestLast = files.toSorted((a, b) => Number(a.kind === 'manifest') - Number(b.kind === 'manifest'));
  for (const { path, content } of manifestLast) await writeWorkspaceBuffer(root, path, content);
  for (const { path, sha256 } of files) {
    const written = await readWorkspaceBuffer(root, path, MAX_FILE_BYTES);
    if ((await sha256OfBytes(written)) !== sha256) throw new Error(`统计运行包写后哈希不匹配：${path}`);
  }
}

/** Every file of a bundle is new, so the change set holds no copies that a failed rollback would need. */
async function discard(services: ChangeServices, capture: ChangeCapture): Promise<void> {
  for (const step of [services.rollbackChangeSet, services.abortChangeSet]) {
    await step?.(capture).catch((error: unknown) => console.error('Failed to discard an analysis bundle', error));
  }
}

/** Writes the files, whose paths are now the workspace's, as one change set: all of them or none. */
export async function commitBundle(
  root: string,
  files: BundleFile[],
  services: ChangeServices,
): Promise<TrackedChange[]> {
  const capture = await services.beginChangeSet?.(files.map(({ path }) => path));
  try {
    await writeAndReadBack(root, files);
    return (capture && (await services.finalizeChangeSet?.(capture))) ?? [];
  } catch (error) {
    if (capture) await discard(services, capture);
    throw error;
  }
}
