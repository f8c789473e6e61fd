/*
 * Gathers the tools for attachments, project files, documents and skill references into one array
 * for use as a group.
 */
import { listTaskAttachments } from './attachment-list.ts';
import { readDocument } from './document.ts';
import { listFiles, readFile, readFileChunk, searchFiles } from './project-files.ts';
import { readSkillReference } from './skill-reference.ts';

export const workspaceReadTools = [
  listTaskAttachments,
  listFiles,
  readFile,
  readFileChunk,
  readSkillReference,
  readDocument,
  searchFiles,
];
