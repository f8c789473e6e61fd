/*
 * Lays out what the assistant side of one turn produced, from the timeline and sub-tasks through
 * question cards and answers to artifacts, links, error and metrics. The turn supplies all the
 * data and the actions object supplies the callbacks, so nothing here holds state. Two values
 * worked out at the top steer several parts: whether the turn has a finished answer, and what a
 * streaming answer shows as its progress. Parts without data draw nothing, and a turn with nothing
 * to report has no section at all.
 */
import { WarningIcon } from '@phosphor-icons/react';
import type { ReactNode } from 'react';
import type { MessageStatus, TaskMessage } from '../../../contracts/task.ts';
import { AssistantMark, formatClockTime, LazyAssistantMarkdown, StreamingIndicator } from '../../kit/kit.ts';
import { ActivityTimeline } from './ActivityTimeline.tsx';
import { ApprovalButton } from './ApprovalButton.tsx';
import { ArtifactBlock } from './ArtifactBlock.tsx';
import { CollaborationPanel } from './CollaborationPanel.tsx';
import { ForkButton } from './ForkButton.tsx';
import { LatestDocumentNote } from './LatestDocumentNote.tsx';
import { RunMetrics } from './RunMetrics.tsx';
import type { TurnActions } from './turn-actions.ts';
import { type ConversationTurn, hasFinishedAnswer } from './turns.ts';
import { UserInputCard } from './UserInputCard.tsx';

/**
 * Used only for a message without content. A status that is missing here, such as 'completed',
 * leaves an empty answer without a line.
 */
const emptyAnswerLines: Partial<Record<MessageStatus, string>> = {
  cancelled: '生成已停止。',
  queued: '任务已进入后台队列，获得执行槽后会自动开始。',
  interrupted: '上次执行已安全中断。确认后可重新运行，不会自动重放工具操作。',
};

interface AgentWorkProps {
  turn: ConversationTurn;
  actions: TurnActions;
}

/** Everything that the runs of one turn did and answered. */
export function AgentWork({ turn, actions }: AgentWorkProps) {
  const { user, assistants, activities, questionCards, subTasks, artifacts, awaits, error, metrics } = turn;
  // An error or metrics alone also bring up the section, because a run can fail before it leaves
  // any record in these lists.
  const hasRecords = [assistants, activities, questionCards, subTasks, artifacts].some((list) => list.length > 0);
  if (!hasRecords && !error && !metrics) return null;
  // Takes the first activity, then the first answer, and falls back to the user's message, which
  // gives a time even when the turn holds only an error.
  const { createdAt } = activities[0] ?? assistants[0] ?? user;
  // Has three effects below: it folds the timeline, softens the timeline's note about unsettled
  // rows and lets the note on current documents appear.
  const isAnswered = hasFinishedAnswer(turn);
  // Three cases: waiting for approval gives the button, waiting for anything else gives false,
  // which React draws as nothing, and no wait gives the moving indicator. The question cards above
  // already show what other input is wanted.
  const progress =
    awaits === 'approval' ? (
      <ApprovalButton onOpen={() => actions.onOpenApprovals()} />
    ) : (
      !awaits && <StreamingIndicator />
    );
  return (
    <section className="work">
      <header className="marked">
        <AssistantMark />
        <strong>Quillfen</strong>
        <time dateTime={createdAt}>{formatClockTime(createdAt)}</time>
      </header>
      <ActivityTimeline activities={activities} collapseWhenComplete={isAnswered} isHeld={Boolean(awaits)} />
      <CollaborationPanel
        tasks={subTasks}
        onStop={actions.onStopCollaboration}
        onRetry={actions.onRetryCollaboration}
        onOpenApprovals={actions.onOpenApprovals}
      />
      {questionCards.map((card) => (
        <UserInputCard key={card.id} request={card} onResolved={actions.onApprovalResolved} onToast={actions.onToast} />
      ))}
      {isAnswered && (
        <LatestDocumentNote userText={user.content} activities={activities} onRetry={actions.onRetryCurrentInfo} />
      )}
      {assistants.map((answer) => (
        <Answer
          key={answer.id}
          message={answer}
          progress={progress}
          onFork={() => actions.onForkFromMessage(answer.id)}
        />
      ))}
      <ArtifactBlock artifacts={artifacts} onOpen={actions.onOpenArtifact} onReveal={actions.onRevealArtifact} />
      <TurnLinks turn={turn} actions={actions} />
      {error && (
        <p className="run-error marked">
          <WarningIcon className="icon danger" />
          <strong>运行失败</strong>
          <span>{error.message}</span>
        </p>
      )}
      {metrics && <RunMetrics run={metrics} />}
    </section>
  );
}

interface AnswerProps {
  message: TaskMessage;
  /** Tells, while the answer is being written, what goes on. */
  progress: ReactNode;
  onFork: () => void;
}

function Answer({ message, progress, onFork }: AnswerProps) {
  // A message without a status counts as completed, so it is neither streaming nor given a state
  // line.
  const { content, status = 'completed' } = message;
  const isStreaming = status === 'streaming';
  // Content wins over the state line. A cancelled answer with partial text shows just that text,
  // and one with empty content shows the line for 'cancelled'.
  const stateLine = content ? undefined : emptyAnswerLines[status];
  return (
    <div className="answer" data-status={status}>
      {content && <LazyAssistantMarkdown content={content} streaming={isStreaming} />}
      {isStreaming && progress}
      {stateLine && <p className="answer-state">{stateLine}</p>}
      {content && (
        <ForkButton className="fork" data-tooltip="保留此前上下文并从这里创建独立任务分支" onClick={onFork}>
          从这里分支
        </ForkButton>
      )}
    </div>
  );
}

/**
 * The numbers count this turn alone, while the button titles say that the whole task's artifacts
 * or changes open.
 */
function TurnLinks({ turn: { artifacts, changes }, actions }: AgentWorkProps) {
  // Leaves out the whole nav when both lists are empty, so no labelled but empty landmark remains;
  // below, each button depends on its own list.
  if (artifacts.length + changes.length === 0) return null;
  return (
    <nav className="turn-links" aria-label="本轮可检查的成果与变更">
      {artifacts.length > 0 && (
        <button
          type="button"
          className="link"
          title="打开任务的全部成果；此轮新增数量显示在按钮上"
          onClick={actions.onOpenTurnArtifacts}
        >
          {`成果预览 · 本轮 ${artifacts.length}`}
        </button>
      )}
      {changes.length > 0 && (
        <button
          type="button"
          className="link"
          title="打开任务的全部文件变更；此轮新增数量显示在按钮上"
          onClick={actions.onOpenTurnChanges}
        >
          {`变更审查 · 本轮 ${changes.length}`}
        </button>
      )}
    </nav>
  );
}
