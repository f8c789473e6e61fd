/*
 * Builds the composer around one text box, with banners and queued files before it and a row of
 * actions after it. The hooks run first and share one scope, which carries the task, the prompt,
 * the open layer and the callbacks; the parts read from it and act through it. A single key
 * handler decides whether a suggestion, an open layer, the current run or a submission gets a key.
 */
import {
  ArrowClockwiseIcon,
  BrainIcon,
  FileArrowUpIcon,
  ListChecksIcon,
  PlugsIcon,
  TargetIcon,
} from '@phosphor-icons/react';
import { type KeyboardEvent, useRef } from 'react';
import { isComposing, TextButton } from '../kit/kit.ts';
import { AddMenu } from './composer/AddMenu.tsx';
import { AutonomyMenu } from './composer/AutonomyMenu.tsx';
import { ContextMeter, ContextPanel } from './composer/ContextPanel.tsx';
import './composer/composer.css';
import type { ComposerProps, ComposerScope } from './composer/composer-scope.ts';
import { DictationButton } from './composer/DictationButton.tsx';
import { FollowUpQueue } from './composer/FollowUpQueue.tsx';
import { FullAccessDialog, MaxReasoningDialog } from './composer/FullAccessDialogs.tsx';
import { visiblePending } from './composer/follow-up-order.ts';
import { GoalStrip } from './composer/GoalStrip.tsx';
import { ModelMenu } from './composer/ModelMenu.tsx';
import { canRetry } from './composer/optimistic-task.ts';
import { PromptBox } from './composer/PromptBox.tsx';
import { setInteractionMode } from './composer/preference-changes.ts';
import { effortLabels } from './composer/preferences.ts';
import { QueuedFileCard } from './composer/QueuedFileCard.tsx';
import { ReasoningPanel } from './composer/ReasoningPanel.tsx';
import { RunButton } from './composer/RunButton.tsx';
import { Segments } from './composer/Segments.tsx';
import { StatusCard } from './composer/StatusCard.tsx';
import { SuggestionList, suggestionId } from './composer/SuggestionList.tsx';
import type { CommandContext } from './composer/slash-commands.ts';
import { useAttachments } from './composer/use-attachments.ts';
import { useComposerScope } from './composer/use-composer-scope.ts';
import { useFoldingRow } from './composer/use-folding-row.ts';
import { retryLastRun, stopCurrentRun, useSubmission } from './composer/use-submission.ts';
import { useSuggestions } from './composer/use-suggestions.ts';
import { useTaskContext } from './composer/use-task-context.ts';
import { useTaskEnvironment } from './composer/use-task-environment.ts';

export type { ComposerProps };

/**
 * Looked up by running first and by the interaction mode otherwise, so a running task in plan mode
 * shows the first text. A new mode needs an entry here.
 */
const placeholders = {
  running: '继续输入可加入待发送队列；输入 / 查看命令，@ 引用项目文件…',
  plan: '描述要规划的目标；Quillfen 会先调查、必要时提问，再形成可执行计划…',
  agent: '交给 Quillfen：描述目标；输入 / 查看命令，@ 引用项目文件…',
};

/**
 * The const assertion keeps agent and plan as literal types, which the choice passes on to
 * setInteractionMode.
 */
const interactionModes = [
  { value: 'agent', label: '执行', hoverText: '执行模式：按任务授权读取、创建、修改并验证' },
  { value: 'plan', label: '计划', hoverText: '计划模式：只读调查，必要时提出结构化问题，不实施' },
] as const;

/** One instance serves all tasks: its text stays when the user moves on, everything else follows the task. */
export function Composer(props: ComposerProps) {
  // Shared with PromptBox, so that the scope can reach the text element itself.
  const promptBox = useRef<HTMLTextAreaElement>(null);
  // The scope comes first, since the hooks below take it. useSuggestions and useSubmission need
  // the bundle of scope, context and environment, and useSuggestions the file intake as well.
  const scope = useComposerScope(props, promptBox);
  const context = useTaskContext(scope);
  const environment = useTaskEnvironment(scope);
  const commands = { scope, context, environment };
  const intake = useAttachments(scope);
  const suggestions = useSuggestions(commands, intake);
  const submitPrompt = useSubmission(commands);
  const { task, layer } = scope;
  const pending = visiblePending(task);

  const handleComposerKeyDown = (event: KeyboardEvent) => {
    // While an input method is composing, Enter and Escape belong to it and must neither send nor
    // stop.
    if (isComposing(event)) return;
    const isEscape = event.key === 'Escape';
    // The order of these branches is the rule. A key that the suggestions take goes no further;
    // then Escape closes the open layer, and only without one does it stop the run. With the
    // status card open on a running task, the first Escape closes the card and the next stops the
    // run.
    if (suggestions.takeKey(event)) event.preventDefault();
    else if (isEscape && layer) scope.closeLayer(layer);
    // An Escape that is held down was meant for whatever it has closed.
    else if (isEscape && !event.repeat) stopCurrentRun(scope);
    else if (event.key === 'Enter' && !event.shiftKey) {
      // Keeps the line break of this Enter out of the box. Shift+Enter does not come here and
      // breaks the line as usual.
      event.preventDefault();
      submitPrompt();
    }
  };

  // Sending goes through the key handler and the run button, so the form's own submit is
  // cancelled; it would load the page anew. layer holds one value, so at most one of the panels
  // tied to it is open. The focus stays in the text box while suggestions show, and
  // aria-activedescendant tells a screen reader which one is selected.
  return (
    <form className="composer" noValidate onSubmit={(event) => event.preventDefault()} {...intake.dropHandlers}>
      {scope.settings.demoMode && <DemoBanner onSettings={() => scope.onSettings('providers')} />}
      {task.interactionMode === 'plan' && <PlanBanner />}
      {pending.length > 0 && <FollowUpQueue scope={scope} messages={pending} />}
      {task.goal && <GoalStrip scope={scope} goal={task.goal} />}
      {scope.attachments.length > 0 && <QueuedFiles scope={scope} />}
      <PromptBox
        boxRef={promptBox}
        value={scope.prompt}
        aria-label="任务描述"
        aria-activedescendant={suggestions.isShown ? suggestionId(suggestions.selected) : undefined}
        placeholder={placeholders[scope.running ? 'running' : task.interactionMode]}
        onChange={(event) => scope.setPrompt(event.target.value)}
        onKeyDown={handleComposerKeyDown}
        onPaste={intake.paste}
      />
      <ActionRow {...commands} onChooseFiles={intake.chooseFiles} onSubmit={submitPrompt} />
      {layer === 'status' && <StatusCard scope={scope} metrics={context.metrics} />}
      {layer === 'reasoning' && <ReasoningPanel scope={scope} />}
      {layer === 'context' && <ContextPanel scope={scope} context={context} />}
      {layer === 'confirm-full-access' && <FullAccessDialog scope={scope} />}
      {layer === 'confirm-max-reasoning' && <MaxReasoningDialog scope={scope} />}
      <SuggestionList suggestions={suggestions} />
      {intake.isDraggedOver && (
        <p className="drop-overlay drop-target">
          <FileArrowUpIcon className="icon large" />
          <strong>释放以加入本轮附件</strong>
          <span className="hint">文件会在发送前再次核验</span>
        </p>
      )}
    </form>
  );
}

/** Without it the composer names a model that nobody has connected yet. */
function DemoBanner({ onSettings }: { onSettings: () => void }) {
  return (
    <section className="strip marked" aria-label="演示模式">
      <PlugsIcon />
      <strong>演示模式</strong>
      <span className="clip">所选模型服务还没有可用的密钥</span>
      <TextButton className="quiet" onClick={onSettings}>
        配置模型服务…
      </TextButton>
    </section>
  );
}

function PlanBanner() {
  return (
    <section className="strip marked plan-banner" aria-label="计划模式">
      <ListChecksIcon />
      <strong>计划模式</strong>
      <span className="clip">先只读调查项目与证据；关键选择可暂停提问，本轮不会实施或修改文件</span>
      <span className="badge">只读</span>
    </section>
  );
}

/**
 * Removal passes a function that filters the list it is given instead of the list drawn here, so
 * that files added since are not lost. The task id ties the removal to the task whose files are
 * shown.
 */
function QueuedFiles({ scope: { task, attachments, onAttachments } }: { scope: ComposerScope }) {
  return (
    <ul className="queued-files" aria-label="本轮附件">
      {attachments.map((attachment) => (
        <QueuedFileCard
          key={attachment.id}
          attachment={attachment}
          taskId={task.id}
          onRemove={() => onAttachments(task.id, (list) => list.filter(({ id }) => id !== attachment.id))}
        />
      ))}
    </ul>
  );
}

type ActionRowProps = CommandContext & { onChooseFiles: () => void; onSubmit: () => void };

/**
 * Choosing files and sending come in as callbacks because Composer holds those hooks; the other
 * controls work on the scope. Retry appears when canRetry allows it and is disabled while the
 * scope is busy, whereas the mode switch goes by isLocked.
 */
function ActionRow({ scope, context, environment, onChooseFiles, onSubmit }: ActionRowProps) {
  const { task } = scope;
  const rowRef = useFoldingRow();
  // One label serves the hover text and the visible text, so the effort can still be read on hover
  // when the row has folded its label away.
  const effort = effortLabels[task.agentPreferences.reasoningEffort];
  return (
    <div ref={rowRef} className="composer-actions">
      <AddMenu scope={scope} environment={environment} onChooseFiles={onChooseFiles} />
      <AutonomyMenu scope={scope} />
      <TextButton className="quiet" title="目标" onClick={() => scope.onGoal()}>
        <TargetIcon />
        <span className="fold-first">目标</span>
      </TextButton>
      <span className="spring" />
      {canRetry(task) && (
        <TextButton className="retry" title="重新运行" disabled={scope.isBusy} onClick={() => retryLastRun(scope)}>
          <ArrowClockwiseIcon />
          <span className="fold-next">重新运行</span>
        </TextButton>
      )}
      <Segments
        label="执行或计划模式"
        options={interactionModes}
        value={task.interactionMode}
        disabled={scope.isLocked}
        onChoose={(mode) => setInteractionMode(scope, mode)}
      />
      <ContextMeter scope={scope} context={context} />
      <TextButton
        className="quiet"
        title={`推理强度：${effort}`}
        data-opens="reasoning"
        ariaExpanded={scope.layer === 'reasoning'}
        onClick={() => scope.toggleLayer('reasoning')}
      >
        <BrainIcon />
        <span className="fold-next">{effort}</span>
      </TextButton>
      <ModelMenu scope={scope} />
      <DictationButton scope={scope} />
      <RunButton scope={scope} onSubmit={onSubmit} />
    </div>
  );
}
