/*
 * Gives a turn two short plain texts, a label from what the user sent and a detail from what came
 * back.
 */
import { humanizeActivityDetail, humanizeActivityLabel } from './activity-wording.ts';
import { plainExcerpt } from './plain-excerpt.ts';
import type { ConversationTurn } from './turns.ts';

const MAX_LABEL_LENGTH = 92;
const MAX_DETAIL_LENGTH = 230;

export function turnLabel({ user }: ConversationTurn): string {
  const names = user.attachments?.map((attachment) => attachment.name) ?? [];
  return (
    plainExcerpt(user.content, MAX_LABEL_LENGTH) || (names.length ? `附件：${names.join('、')}` : '（无文字内容）')
  );
}

export function turnDetail({ assistants, activities, awaits }: ConversationTurn): string {
  // Blank answers are passed over, so an empty last one does not hide earlier text.
  const answer = assistants.findLast(({ content }) => content.trim())?.content ?? '';
  // While the user is awaited, the status is withheld and the label keeps its waiting wording.
  const steps = activities.map(
    ({ label, status, detail }) =>
      `${humanizeActivityLabel(label, awaits ? undefined : status)} ${humanizeActivityDetail(detail) ?? ''}`,
  );
  return plainExcerpt(answer, MAX_DETAIL_LENGTH) || plainExcerpt(steps.join('；'), MAX_DETAIL_LENGTH);
}
