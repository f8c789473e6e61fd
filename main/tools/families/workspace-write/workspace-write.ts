/*
 * Puts the whole-file writer and the patch tool into one list.
 */
import { applyWorkspacePatch } from './apply-patch.ts';
import { writeWorkspaceFile } from './write-file.ts';

export const workspaceWriteTools = [writeWorkspaceFile, applyWorkspacePatch];
