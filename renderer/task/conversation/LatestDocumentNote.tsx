/*
 * Tells the reader how far this round's evidence reaches for a question about the latest document.
 * `latestDocumentEvidence` judges it from the user's text and the activities, and its answer
 * selects nothing at all, a confirmation with the number of pages read, or a caution with a button
 * that calls `onRetry`.
 */
import { ArrowRightIcon, CheckCircleIcon, WarningIcon } from '@phosphor-icons/react';
import type { TaskActivity } from '../../../contracts/task.ts';
import { latestDocumentEvidence } from './latest-document-evidence.ts';

/**
 * Indexed by whatever status is left once 'page-read' has returned, so a new status needs an entry
 * here.
 */
const warnings = {
  'search-only': '本轮检索了网页，但尚未读取发布机关原页；最新文件结论待核对。',
  unsearched: '本轮未完成网页检索；以下关于最新文件的判断未经联网核验。',
};

interface LatestDocumentNoteProps {
  userText: string;
  activities: readonly TaskActivity[];
  onRetry: () => void;
}

export function LatestDocumentNote({ userText, activities, onRetry }: LatestDocumentNoteProps) {
  const evidence = latestDocumentEvidence(userText, activities);
  if (!evidence) return null;
  if (evidence.status === 'page-read') {
    return (
      <p className="evidence-note marked" role="note">
        <CheckCircleIcon className="icon good" />
        {`本轮已读取 ${evidence.pageCount} 个网页原页；文件日期和适用状态仍以原文为准。`}
      </p>
    );
  }
  return (
    <p className="evidence-note marked caution" role="note">
      <WarningIcon />
      {warnings[evidence.status]}
      <button type="button" className="link" onClick={onRetry}>
        继续检索 <ArrowRightIcon />
      </button>
    </p>
  );
}
