/*
 * Answers a follow-up question about a person's number of publications from the activities stored
 * with the task, without a model or a new search. The prompt must be such a question, the turn
 * must have a person as its subject, and a completed activity must hold a matching count. If any
 * of these is missing the result is undefined, and the caller has to get the answer another way.
 */
import type { AcademicPersonEvidence, Task } from '../../../contracts/task.ts';
import { isAcademicPersonCountFollowUp } from '../../guards/grounding.ts';
import type { ProviderAttemptResult } from '../attempt/attempt.ts';
import type { TurnIntent } from '../attempt/turn-intent.ts';
import { addActivity, type Run } from '../run.ts';
import { giveFixedAnswer } from './fixed-answers.ts';

type PublicationCount = Pick<AcademicPersonEvidence, 'journalArticles' | 'theses'>;

/**
 * Makes full-width and spaced spellings of a name equal: “Ａｎｎ Lee” and “Ann Lee” both become
 * “AnnLee”. Case still counts.
 */
const nameKey = (name: string) => name.normalize('NFKC').replace(/\s+/g, '');

function boundedAcademicPublicationCountFromTask(
  task: Pick<Task, 'activities'>,
  subject: string,
): PublicationCount | undefined {
  // The latest matching activity wins, so a newer count replaces an older one.
  const evidence = task.activities.findLast(
    ({ status, academicPersonEvidence: found }) =>
      status === 'completed' &&
      found?.completeness === 'bounded-multi-channel' &&
      nameKey(found.subject) === nameKey(subject),
  )?.academicPersonEvidence;
  // A count of zero articles is still an object, so it is reported as an answer and not taken for
  // missing evidence.
  return evidence && { journalArticles: evidence.journalArticles, theses: evidence.theses };
}

function publicationCountAnswer(subject: string, { journalArticles, theses }: PublicationCount): string {
  const parts = [`**${journalArticles} 篇期刊论文**`];
  if (theses > 0) parts.push(`**${theses} 篇学位论文**`);
  return `${subject}在上一轮已经逐条核验到${parts.join('，另有')}。这是已核验数量，不是未经穷尽检索就声称的终身发文总数；如果你要求“完整发文清单”，Quillfen 才会继续增量检索，而不会重跑已经完成的步骤。`;
}

/** "How many papers has she published?" needs no model when an earlier turn has counted them. */
export async function reuseVerifiedCount(run: Run, intent: TurnIntent): Promise<ProviderAttemptResult | undefined> {
  const subject = intent.academicPersonSubject;
  if (!subject || !isAcademicPersonCountFollowUp(run.prepared.prompt)) return undefined;
  const count = boundedAcademicPublicationCountFromTask(run.prepared.task, subject);
  if (!count) return undefined;
  await addActivity(run, {
    kind: 'read',
    label: '复用上一轮已核验人物成果',
    detail: `已从当前任务上下文恢复人物“${subject}”及逐条核验数量；本次不重复访问文献库。`,
  });
  return giveFixedAnswer(run, publicationCountAnswer(subject, count));
}
