/*
 * Grades how well a question about current documents was checked, from its text and the activities
 * recorded for it. The text is tested first; only then are completed activities weighed, where one
 * page read outranks any number of web searches.
 */
import type { TaskActivity } from '../../../contracts/task.ts';
import { isPageRead } from './collapse-activities.ts';

const TIME_WORD = '(?:最新|现行|近期|新发布)';
const DOCUMENT_WORD = '(?:文件|政策|规范|标准|通知|公告|方案|指南)';
/**
 * Either word may come first, with at most twelve characters between them on the same line.
 */
const latestDocumentPattern = new RegExp(`${TIME_WORD}.{0,12}${DOCUMENT_WORD}|${DOCUMENT_WORD}.{0,12}${TIME_WORD}`);

export interface DocumentEvidenceStatus {
  status: 'page-read' | 'search-only' | 'unsearched';
  pageCount: number;
}

/** How far a run went to check a question about the documents now in force; nothing for any other question. */
export function latestDocumentEvidence(
  userText: string,
  activities: readonly TaskActivity[],
): DocumentEvidenceStatus | undefined {
  if (!latestDocumentPattern.test(userText)) return undefined;
  const completed = activities.filter((activity) => activity.status === 'completed');
  const pageCount = completed.filter(isPageRead).length;
  if (pageCount > 0) return { status: 'page-read', pageCount };
  // A completed web search that discovered nothing still counts as unsearched.
  const hasFound = completed.some(({ research }) => research?.mode === 'web' && research.discovered > 0);
  return { status: hasFound ? 'search-only' : 'unsearched', pageCount };
}
