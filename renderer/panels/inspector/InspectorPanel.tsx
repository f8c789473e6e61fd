/*
 * Stacks the inspector's sections: goal and run diagnostics for the listed task, then capabilities
 * and research basis, which come from fixed tables and don't depend on a task. Buttons in the
 * lower sections open other pages through the shell.
 */
import './inspector.css';

import { CaretRightIcon } from '@phosphor-icons/react';
import { TextButton } from '../../kit/kit.ts';
import { useShell, useShellState } from '../../shell/shell-context.ts';
import { placeholderTask, selectListedTask } from '../../shell/state/selectors.ts';
import { GoalSection } from './GoalSection.tsx';
import { InspectorSection } from './InspectorSection.tsx';
import { professionalCapabilityCards, researchBasisEntries } from './inspector-tables.ts';
import { RunDiagnosticsSection } from './RunDiagnosticsSection.tsx';

function Capabilities() {
  const shell = useShell();
  return (
    <InspectorSection title="专业能力">
      <ul>
        {professionalCapabilityCards.map(({ name, detail, tone, icon: Sign }) => (
          <li key={name} className="inspector-entry" data-tone={tone}>
            <Sign />
            <p>
              {name}
              <small>{detail}</small>
            </p>
          </li>
        ))}
      </ul>

      <TextButton className="quiet" onClick={() => shell.openCustomize('skills')}>
        管理自定义能力…
      </TextButton>
    </InspectorSection>
  );
}

/**
 * Each title serves as the row's key and as the argument that tells `openResearch` which entry to
 * show; the last button passes none. The lines are joined by plain newlines, which HTML folds into
 * spaces unless the stylesheet preserves them.
 */
function ResearchBasis() {
  const shell = useShell();
  return (
    <InspectorSection title="研究依据">
      {researchBasisEntries.map(({ title, lines }) => (
        <button key={title} type="button" className="row inspector-entry" onClick={() => shell.openResearch(title)}>
          <span>
            {title}
            <small>{lines.join('\n')}</small>
          </span>
          <CaretRightIcon className="icon caret" />
        </button>
      ))}
      <TextButton className="quiet" onClick={() => shell.openResearch()}>
        查看全部依据库…
      </TextButton>
      <p className="hint">多源检索 · 元数据溯源 · 引用前复核原文</p>
    </InspectorSection>
  );
}

export function InspectorPanel() {
  const task = useShellState(selectListedTask);
  // The placeholder is recognised by identity, so the selector must return that very object; a
  // copy would bring up the task sections. Keying the diagnostics by task id remounts them on a
  // switch, so neither the open state nor a loaded run carries over.
  return (
    <div className="workspace-body inspector">
      {task !== placeholderTask && (
        <>
          <GoalSection task={task} />
          <RunDiagnosticsSection key={task.id} taskId={task.id} />
        </>
      )}
      <Capabilities />
      <ResearchBasis />
    </div>
  );
}
