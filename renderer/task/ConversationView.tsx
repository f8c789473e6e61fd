/*
 * Shows one task's conversation, or a page of suggestions while nothing has been asked and nothing
 * has run. The stream builds turns from the task and its collaboration tasks, passes them through
 * a keeper that lives as long as the stream, and draws one block per turn with an overview rail
 * beside them. The scroll element's ref is shared by the follow hook, the undrawn-turn hook and
 * the rail. Turns still in the undrawn map get a reserved height, and the stream reports itself
 * busy until that map is empty.
 */
import { useDeferredValue, useMemo, useState } from 'react';
import type { Task } from '../../contracts/task.ts';
import { AssistantMark, isRunning, type UserPicture } from '../kit/kit.ts';
import './conversation/conversation.css';
import { ConversationOverviewRail } from './conversation/ConversationOverviewRail.tsx';
import { ConversationTurnBlock } from './conversation/ConversationTurnBlock.tsx';
import { TaskRunningContext } from './conversation/ForkButton.tsx';
import { useFollowLatest } from './conversation/follow-latest.ts';
import { type TurnActions, useStableActions } from './conversation/turn-actions.ts';
import { buildTurns, createTurnKeeper } from './conversation/turns.ts';
import { useUndrawnTurns } from './conversation/use-undrawn-turns.ts';

export interface ConversationViewProps extends TurnActions {
  task: Task;
  localIdentity?: UserPicture;
  collaborationTasks: readonly Task[];
}

export function ConversationView(props: ConversationViewProps) {
  const { id, messages, activities } = props.task;
  // A task that holds only messages from other roles still counts as blank; one user message or
  // one activity is enough to switch to the stream.
  const isBlank = activities.length === 0 && !messages.some(({ role }) => role === 'user');
  // Each task gets a stream of its own, which opens at its end.
  return isBlank ? <BlankPage /> : <TurnStream key={id} {...props} />;
}

function BlankPage() {
  return (
    <section className="blank">
      <h1 className="marked">
        <AssistantMark />
        交给 Quillfen 一个专业任务
      </h1>
      <p>可以直接描述目标，也可以加入论文、数据、地图、图片或整个项目目录。</p>
      <ul>
        <li>综述研究进展</li>
        <li>设计田间试验</li>
        <li>检查论文方法</li>
      </ul>
    </section>
  );
}

function TurnStream({ task, localIdentity, collaborationTasks, ...callbacks }: ConversationViewProps) {
  const actions = useStableActions(callbacks);
  // React calls the function passed to useState on the first render only, so one keeper serves the
  // whole life of this stream and can compare later turns with earlier ones. Calling it in the
  // render body would start afresh each time.
  const [keepTurns] = useState(createTurnKeeper);
  const turns = useMemo(() => keepTurns(buildTurns(task, collaborationTasks)), [keepTurns, task, collaborationTasks]);
  // With no turns yet, for example when there are activities but no user message, the task id
  // stands in for the last user message's id.
  const streamRef = useFollowLatest(task, turns.at(-1)?.user.id ?? task.id);
  const undrawn = useUndrawnTurns(turns, streamRef);
  // One id for the whole stream, so opening a record in one turn closes the record open in
  // another.
  const [expandedRecordId, setExpandedRecordId] = useState<string>();
  // Two buttons of every turn follow it: too many for the frame in which a run ends.
  const isTaskRunning = useDeferredValue(isRunning(task));

  return (
    <div className="conversation">
      <div ref={streamRef} className="stream" tabIndex={0} data-follow-latest="true" aria-busy={undrawn.size > 0}>
        <TaskRunningContext value={isTaskRunning}>
          {turns.map((turn, index) => (
            <ConversationTurnBlock
              key={turn.user.id}
              turn={turn}
              index={index}
              reservedHeight={undrawn.get(index)}
              identity={localIdentity}
              actions={actions}
              currentRecordId={turn.compactions.length > 0 ? task.contextSummary?.id : undefined}
              expandedRecordId={turn.compactions.length > 0 ? expandedRecordId : undefined}
              onExpandRecord={setExpandedRecordId}
            />
          ))}
        </TaskRunningContext>
      </div>
      <ConversationOverviewRail scrollRef={streamRef} turns={turns} />
    </div>
  );
}
