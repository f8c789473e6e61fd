/*
 * Draws one turn of the conversation: the user's request, the work that answered it and the
 * records of context compactions. While a height is reserved, only an empty block of that height
 * is drawn. Which compaction record is current or unfolded comes from the parent as ids, so the
 * turn keeps no state. Both the turn and the request are memoized and rely on the parent passing
 * the same objects and callbacks again when nothing has changed.
 */
import { memo } from 'react';
import { attachmentKindLabels } from '../../../contracts/file-labels.ts';
import type { TaskMessage } from '../../../contracts/task.ts';
import { Avatar, FileKindIcon, FileName, formatClockTime, type UserPicture } from '../../kit/kit.ts';
import { AgentWork } from './AgentWork.tsx';
import { CompactionRecordCard } from './CompactionRecordCard.tsx';
import { ForkButton } from './ForkButton.tsx';
import type { TurnActions } from './turn-actions.ts';
import type { ConversationTurn } from './turns.ts';

interface ConversationTurnBlockProps {
  turn: ConversationTurn;
  index: number;
  /** Set while the turn only holds its place. */
  reservedHeight: number | undefined;
  identity: UserPicture | undefined;
  actions: TurnActions;
  currentRecordId: string | undefined;
  expandedRecordId: string | undefined;
  /**
   * Gets the record's id to unfold it, or undefined when the open one is toggled. With a single id
   * for all records, unfolding one folds the other.
   */
  onExpandRecord: (recordId: string | undefined) => void;
}

/** After one frame the browser remembers the turn's height, and may skip the turn while it is out of view. */
function markOnceMeasured(turn: HTMLElement): () => void {
  // Two frames are nested so that the mark comes after a frame in which the turn could be laid
  // out. The variable is reassigned to the inner request, so the cleanup, which React calls when
  // the ref detaches, cancels whichever one is pending.
  let frame = requestAnimationFrame(() => {
    frame = requestAnimationFrame(() => turn.toggleAttribute('data-measured', true));
  });
  return () => cancelAnimationFrame(frame);
}

export const ConversationTurnBlock = memo((props: ConversationTurnBlockProps) => {
  const { turn, index, reservedHeight, identity, actions, currentRecordId, expandedRecordId, onExpandRecord } = props;
  // Undefined and 0 both lead to the full turn. The placeholder keeps the overview index, so the
  // turn can still be found by its number. Both branches return an article in the same place, so
  // React keeps the element and exchanges its content; the ref is set only on the full turn, which
  // starts the measuring then.
  if (reservedHeight)
    return <article className="turn" data-overview-index={index} style={{ height: reservedHeight }} />;
  return (
    <article ref={markOnceMeasured} className="turn" data-overview-index={index}>
      <UserRequest message={turn.user} identity={identity} actions={actions} />
      <AgentWork turn={turn} actions={actions} />
      {turn.compactions.length > 0 && (
        <section className="compactions" role="group" aria-label="上下文压缩记录">
          {turn.compactions.map(({ record, span }) => (
            <CompactionRecordCard
              key={record.id}
              record={record}
              span={span}
              isCurrent={record.id === currentRecordId}
              isExpanded={record.id === expandedRecordId}
              onToggle={() => onExpandRecord(record.id === expandedRecordId ? undefined : record.id)}
            />
          ))}
        </section>
      )}
    </article>
  );
});

/**
 * Takes only what the request needs, so a growing answer, which changes the turn, does not redraw
 * it as long as the message object stays the same.
 */
type UserRequestProps = { message: TaskMessage } & Pick<ConversationTurnBlockProps, 'identity' | 'actions'>;

/**
 * Text and attachments are each optional, so a message with files alone has no empty paragraph.
 * Clicking an attachment hands the whole object to onReuseAttachment, and an empty size label is
 * replaced by a generic one.
 */
const UserRequest = memo(({ message, identity, actions }: UserRequestProps) => (
  <section className="request">
    <Avatar identity={identity} />
    <header>
      <strong>你</strong>
      <time dateTime={message.createdAt}>{formatClockTime(message.createdAt)}</time>
      <ForkButton
        className="fork-request"
        data-tooltip="从这条消息创建独立任务分支"
        onClick={() => actions.onForkFromMessage(message.id)}
      >
        分支
      </ForkButton>
    </header>
    {message.content && <p>{message.content}</p>}
    {Boolean(message.attachments?.length) && (
      <div className="attachments">
        {message.attachments?.map((attachment) => (
          <button
            key={attachment.path}
            type="button"
            className="attachment"
            title="再次用于下一轮"
            onClick={() => actions.onReuseAttachment(attachment)}
          >
            <FileKindIcon kind={attachment.kind} />
            <span>
              <FileName name={attachment.name} />
              <small>{`${attachmentKindLabels[attachment.kind]} · ${attachment.sizeLabel || '本地文件'}`}</small>
            </span>
          </button>
        ))}
      </div>
    )}
  </section>
));
