/*
 * Provides one form for editing a name and two dialogs built on it, for tasks and for projects.
 * NameDialog owns the text and the busy state, while its callers supply the wording, the current
 * name and a save operation that resolves to whether it worked. Success closes the dialog; a
 * refusal leaves it open with the typed text intact.
 */
import { CheckIcon } from '@phosphor-icons/react';
import { type FormEvent, type ReactNode, useId, useState } from 'react';
import type { RecentWorkspace } from '../../../contracts/settings.ts';
import type { Task } from '../../../contracts/task.ts';
import { Dialog, isComposing, Spinner, TextButton } from '../../kit/kit.ts';
import { useShell } from '../shell-context.ts';

const MAX_NAME_LENGTH = 100;

interface NameDialogProps {
  title: string;
  hint: string;
  fieldLabel: string;
  name: string;
  /** Tells whether the name was saved. */
  onSave: (name: string) => Promise<boolean>;
  children?: ReactNode;
}

/**
 * Enter pressed while an input method is still composing is kept from submitting the form, so that
 * accepting a candidate word does not save a half-typed name.
 */
function NameDialog({ title, hint, fieldLabel, name, onSave, children }: NameDialogProps) {
  const { closeDialog } = useShell();
  // The save button is handed to Dialog as part of the footer, not placed inside the form, so it
  // needs this id to submit it.
  const formId = useId();
  const [text, setText] = useState(name);
  const [busy, setBusy] = useState(false);
  const canSave = !busy && text.trim() !== '';

  const submit = async (event: FormEvent) => {
    event.preventDefault();
    // The same condition disables the button; checking it here covers submit events from
    // elsewhere, such as Enter in the field.
    if (!canSave) return;
    setBusy(true);
    // An unchanged name closes without a save: for "Plan", typing " Plan " counts as unchanged.
    // Any other text is passed on as typed, with its outer spaces.
    if (text.trim() === name || (await onSave(text))) closeDialog();
    else setBusy(false);
  };

  const footer = (
    <>
      <TextButton className="large" onClick={closeDialog}>
        取消
      </TextButton>
      <TextButton className="large primary" type="submit" form={formId} disabled={!canSave} aria-busy={busy}>
        {busy ? <Spinner /> : <CheckIcon />}
        保存
      </TextButton>
    </>
  );
  return (
    <Dialog title={title} hint={hint} footer={footer} onClose={closeDialog}>
      <form id={formId} className="field" onSubmit={submit}>
        <label className="field">
          {fieldLabel}
          <input
            className="input"
            value={text}
            maxLength={MAX_NAME_LENGTH}
            data-autofocus
            onChange={(event) => setText(event.target.value)}
            onKeyDown={(event) => event.key === 'Enter' && isComposing(event) && event.preventDefault()}
          />
        </label>
        {children}
      </form>
    </Dialog>
  );
}

export function RenameTaskDialog({ task }: { task: Task }) {
  const shell = useShell();
  return (
    <NameDialog
      title="重命名任务"
      hint="名称会同步用于任务搜索与导航。"
      fieldLabel="任务名称"
      name={task.title}
      onSave={(title) => shell.renameTask(task.id, title)}
    />
  );
}

/**
 * The project is identified by its path, which the form shows but does not let the user edit.
 */
export function EditProjectDialog({ project }: { project: RecentWorkspace }) {
  const shell = useShell();
  return (
    <NameDialog
      title="编辑项目"
      hint="修改左侧栏中显示的项目名称，本地文件夹不会更名。"
      fieldLabel="项目名称"
      name={project.name}
      onSave={(name) => shell.renameProject(project.path, name)}
    >
      <small className="clip" title={project.path}>
        {project.path}
      </small>
    </NameDialog>
  );
}
