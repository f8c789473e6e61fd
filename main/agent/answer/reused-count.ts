import { isAcademicPersonCountFollowUp } from '../../guards/grounding.ts';
import type { ProviderAttemptResult } from '../attempt/attempt.ts';
import type { TurnIntent } from '../attempt/turn-intent.ts';
import { boundedAcademicPublicationCountFromTask, publicationCountAnswer } from '../retrieval/publication-count.ts';
import { addActivity, type Run } from '../run.ts';
import { emitFinalSmoothly } from './answer-delivery.ts';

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
  const text = publicationCountAnswer(subject, count);
  await emitFinalSmoothly(run, text);
  return { text };
}
