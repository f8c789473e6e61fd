// A follow-up that only asks how much a person has published is answered from what an earlier turn verified.

import type { AcademicPersonEvidence, Task } from '../../../contracts/task.ts';

export type PublicationCount = Pick<AcademicPersonEvidence, 'journalArticles' | 'theses'>;

/**
 * Full-width letters match ordinary ones and whitespace is ignored, but letter case still counts.
 */
const nameKey = (name: string) => name.normalize('NFKC').replace(/\s+/g, '');

export function boundedAcademicPublicationCountFromTask(
  task: Pick<Task, 'activities'>,
  subject: string,
): PublicationCount | undefined {
  // Searches from the end, so the latest fitting activity wins. A newer one that failed, was less
  // complete or concerned another person is passed over, and with no match the result is
  // `undefined`.
  const evidence = task.activities.findLast(
    ({ status, academicPersonEvidence: found }) =>
      status === 'completed' &&
      found?.completeness === 'bounded-multi-channel' &&
      nameKey(found.subject) === nameKey(subject),
  )?.academicPersonEvidence;
  return evidence && { journalArticles: evidence.journalArticles, theses: evidence.theses };
}

export function publicationCountAnswer(subject: string, { journalArticles, theses }: PublicationCount): string {
  const parts = [`**${journalArticles} 篇期刊论文**`];
  // Articles are named even when there are none, theses only above zero: 12 and 0 give one part,
  // 12 and 2 give two joined parts.
  if (theses > 0) parts.push(`**${theses} 篇学位论文**`);
  return `${subject}在上一轮已经逐条核验到${parts.join('，另有')}。这是已核验数量，不是未经穷尽检索就声称的终身发文总数；如果你要求“完整发文清单”，Quillfen 才会继续增量检索，而不会重跑已经完成的步骤。`;
}
