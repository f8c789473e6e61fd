/*
 * Places the automation list beside a detail pane. Panes creates one center object and hands it to
 * both, so a selection made in the list decides what the detail shows.
 */
import './automations.css';

import { ClockIcon, PlusIcon } from '@phosphor-icons/react';
import { EmptyState, TextButton } from '../../kit/kit.ts';
import { useShellState } from '../../shell/shell-context.ts';
import { AutomationEditor } from './AutomationEditor.tsx';
import { AutomationList } from './AutomationList.tsx';
import { AutomationOverview } from './AutomationOverview.tsx';
import { type Center, useAutomationCenter } from './use-automation-center.ts';

function Detail({ center }: { center: Center }) {
  const { draft, selected } = center;
  // An open draft takes precedence over the selection. The key remounts the editor when the
  // draft's id changes, so focus and other local state don't carry over.
  if (draft) return <AutomationEditor key={draft.id} draft={draft} center={center} />;
  if (selected) return <AutomationOverview key={selected.id} record={selected} center={center} />;
  return (
    <div className="automation-detail automation-invitation">
      <EmptyState icon={ClockIcon} title="安排任务" text="Quillfen 可以代你处理持续性任务，让你无需亲力亲为。">
        <TextButton onClick={() => center.openEditor()}>
          <PlusIcon />
          新建任务
        </TextButton>
      </EmptyState>
    </div>
  );
}

function Panes({ createForTaskId }: { createForTaskId?: string }) {
  const center = useAutomationCenter(createForTaskId);
  return (
    <section className="automation-center" aria-label="自动化中心">
      <AutomationList center={center} />
      <Detail center={center} />
    </section>
  );
}

export function AutomationCenter() {
  const createForTaskId = useShellState((state) => state.automationTaskId);
  // A different requesting task remounts Panes, which makes the hook's state start afresh for that
  // task.
  return <Panes key={createForTaskId} createForTaskId={createForTaskId} />;
}
