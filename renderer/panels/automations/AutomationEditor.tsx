/*
 * Renders the form for creating or changing an automation. The parts hold no draft state: they
 * read the draft and send changed fields through center.edit, and the new draft comes back as a
 * prop. The destination decides whether a target task or a list of projects is asked for. Saving
 * hands the whole draft to the center.
 */
import { FolderPlusIcon, ShieldCheckIcon, XIcon } from '@phosphor-icons/react';
import {
  type AutomationProject,
  MAX_AUTOMATION_NAME_LENGTH,
  MAX_AUTOMATION_PROMPT_LENGTH,
} from '../../../contracts/automations.ts';
import { IconButton, Spinner, TextButton } from '../../kit/kit.ts';
import { useShell, useShellState } from '../../shell/shell-context.ts';
import { selectActiveTasks } from '../../shell/state/selectors.ts';
import { Select, SettingGroup } from '../pieces/pieces.ts';
import type { AutomationDraft } from './automation-draft.ts';
import { environmentWords } from './automation-labels.ts';
import { ScheduleFields } from './ScheduleFields.tsx';
import type { Center } from './use-automation-center.ts';

/**
 * The keys are the draft's own values, so the key chosen in Select can go straight into edit.
 */
const destinationLabels = { 'new-task': '每次新建结果任务', 'existing-task': '回到一个现有任务' };
const permissionLabels = { 'read-only': '只读检查', 'workspace-write': '项目内受控写入' };
/**
 * Indexed by draft.permission, so it needs an entry for each permission that can be chosen above.
 */
const permissionLimits = {
  'read-only': '不会修改项目、运行命令或调用外部 MCP。',
  'workspace-write': '只允许项目内可审计、可回滚的文件写入；命令、外部 MCP 与远程操作仍被禁用。',
};

/**
 * The draft is passed beside the center because the center may have none open; these parts can
 * then rely on having one.
 */
interface EditorProps {
  draft: AutomationDraft;
  center: Center;
}

function TargetTask({ draft, center }: EditorProps) {
  // Keyed by id, so two tasks with the same title remain separate choices.
  const titles = Object.fromEntries(useShellState(selectActiveTasks).map(({ id, title }) => [id, title]));
  // The stored target may have been archived or deleted; no other task must look chosen in its place.
  const options = draft.taskId in titles ? titles : { [draft.taskId]: '请选择任务', ...titles };
  // The value has an option even when its task is not active. With active tasks a and b and a
  // stored target c, the options are c with the prompt text, then a and b.
  return (
    <label className="field wide">
      目标任务
      <Select
        aria-label="目标任务"
        options={options}
        value={draft.taskId}
        onChange={(taskId) => center.edit({ taskId })}
      />
    </label>
  );
}

/**
 * Mounted only for the new-task destination. Choosing the other destination hides this list
 * without sending a change to it, and automationInput then leaves the projects out of what is
 * saved.
 */
function Projects({ draft, center }: EditorProps) {
  const { projects } = draft;
  // Hands edit a whole new list, in the same order, in which only the matching project is copied
  // with its changes. The draft's array can be the stored record's own array, so changing it in
  // place would alter the record too. Switching off b in a, b, c yields a, a new b, c.
  const change = (id: string, fields: Partial<AutomationProject>) =>
    center.edit({ projects: projects.map((project) => (project.id === id ? { ...project, ...fields } : project)) });
  // The last remaining project can't be removed here, though a new draft can start with none when
  // there is no workspace path. Switching a project off keeps its entry and environment, while
  // removing it drops both.
  return (
    <SettingGroup
      title="运行项目"
      hint="同一个自动化可在多个项目上分别运行。"
      action={
        <TextButton onClick={() => void center.addProject(draft)}>
          <FolderPlusIcon />
          添加项目
        </TextButton>
      }
    >
      <ul className="automation-projects">
        {projects.map(({ id, name, path, environment, enabled }) => (
          <li key={id}>
            <input
              className="switch"
              type="checkbox"
              role="switch"
              aria-label={`在 ${name} 中运行`}
              checked={enabled}
              onChange={({ target }) => change(id, { enabled: target.checked })}
            />
            <p title={path}>
              <span className="clip">{name}</span>
              <span className="hint clip">{path}</span>
            </p>
            <Select
              aria-label={`${name} 的运行环境`}
              options={environmentWords}
              value={environment}
              onChange={(chosen) => change(id, { environment: chosen })}
            />
            <IconButton
              label="移除项目"
              disabled={projects.length === 1}
              onClick={() => center.edit({ projects: projects.filter((project) => project.id !== id) })}
            >
              <XIcon />
            </IconButton>
          </li>
        ))}
      </ul>
    </SettingGroup>
  );
}

/**
 * The length limits come from the shared contract and stop typing at the maximum. Text enters the
 * draft exactly as typed, spaces included.
 */
function Definition({ draft, center }: EditorProps) {
  const { edit } = center;
  return (
    <div className="setting-group automation-fields">
      <label className="field wide">
        名称
        <input
          className="input"
          autoFocus
          maxLength={MAX_AUTOMATION_NAME_LENGTH}
          placeholder="例如：每周土壤监测报告"
          value={draft.name}
          onChange={({ target }) => edit({ name: target.value })}
        />
      </label>
      <label className="field wide">
        每次运行的完整指令
        <textarea
          className="input"
          rows={4}
          maxLength={MAX_AUTOMATION_PROMPT_LENGTH}
          placeholder="说明每次检查什么、读取哪些资料、什么情况需要重点报告，以及没有变化时如何处理…"
          value={draft.prompt}
          onChange={({ target }) => edit({ prompt: target.value })}
        />
      </label>
      <label className="field">
        结果投递
        <Select
          aria-label="结果投递"
          options={destinationLabels}
          value={draft.destination}
          onChange={(destination) => edit({ destination })}
        />
      </label>
      <label className="field">
        无人值守权限
        <Select
          aria-label="无人值守权限"
          options={permissionLabels}
          value={draft.permission}
          onChange={(permission) => edit({ permission })}
        />
      </label>
      {draft.destination === 'existing-task' && <TargetTask draft={draft} center={center} />}
    </div>
  );
}

/**
 * Saving requires a name and a prompt that are not just whitespace: three spaces count as blank.
 * The schedule plays no part in enabling the button; an invalid time or zone makes
 * buildAutomationSchedule throw.
 */
export function AutomationEditor({ draft, center }: EditorProps) {
  // The footer's cancel button closes the whole automations page through the shell, while the one
  // in the header, present only for a stored automation, calls center.closeEditor.
  const shell = useShell();
  // Other busy values, such as a run or a delete, neither disable the save button nor show its
  // spinner.
  const isSaving = center.busy === 'save';
  // A draft without an id is a new automation, which decides the heading, the footer note and
  // whether the header offers to cancel editing.
  return (
    <div className="automation-detail">
      <div className="automation-content">
        <header>
          <div>
            <h2>{draft.id ? '编辑自动化' : '新建自动化'}</h2>
            <p className="hint">指令应能在每次运行时独立理解，并写清重要结果标准。</p>
          </div>
          {draft.id && <TextButton onClick={center.closeEditor}>取消编辑</TextButton>}
        </header>
        <Definition draft={draft} center={center} />
        {draft.destination === 'new-task' && <Projects draft={draft} center={center} />}
        <section className="setting-group">
          <ScheduleFields draft={draft} edit={center.edit} />
        </section>
        <section className="setting-group automation-notes">
          <label className="labelled">
            <input
              className="check"
              type="checkbox"
              checked={draft.notify}
              onChange={({ target }) => center.edit({ notify: target.checked })}
            />
            <span>
              桌面通知
              <span className="hint">完成或失败时通知；结果同时进入自动化收件箱。</span>
            </span>
          </label>
          <p className="labelled">
            <ShieldCheckIcon />
            <span>
              无人值守安全边界
              <span className="hint">{permissionLimits[draft.permission]}</span>
            </span>
          </p>
        </section>
      </div>
      <footer className="settings-footer">
        <small>{draft.id ? '保存后从新的计划时间继续。' : 'Quillfen 需要保持运行，本地项目任务才能按时触发。'}</small>
        <TextButton className="large" onClick={() => shell.closePage('automations')}>
          取消
        </TextButton>
        <TextButton
          className="large primary"
          disabled={isSaving || !draft.name.trim() || !draft.prompt.trim()}
          onClick={() => void center.saveAutomationDraft(draft)}
        >
          {isSaving && <Spinner />}
          保存自动化
        </TextButton>
      </footer>
    </div>
  );
}
