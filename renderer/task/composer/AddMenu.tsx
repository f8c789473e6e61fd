/*
 * The composer's plus button with its menu, from which the profile and environment menus open in
 * the same place. Which of them is drawn depends on the single layer value in the scope, so at
 * most one of the three shows at a time. Entries either call a callback or switch that layer; the
 * context, reasoning and status layers are only requested here and not drawn. Choosing a profile
 * sends a request and passes the answer's task and settings on.
 */
import {
  BrainIcon,
  DesktopIcon,
  FilesIcon,
  GaugeIcon,
  ListChecksIcon,
  PaperclipIcon,
  PlantIcon,
  PlusIcon,
  PulseIcon,
  PuzzlePieceIcon,
  TargetIcon,
  TreeStructureIcon,
} from '@phosphor-icons/react';
import { failureText, IconButton, Menu, type MenuEntry, professionalProfiles } from '../../kit/kit.ts';
import { useMenuButton } from '../use-menu-button.ts';
import type { ComposerScope } from './composer-scope.ts';
import { EnvironmentMenu } from './EnvironmentMenu.tsx';
import { togglePlanMode } from './preference-changes.ts';
import { environmentName, type TaskEnvironmentControl } from './use-task-environment.ts';

interface AddMenuProps {
  scope: ComposerScope;
  environment: TaskEnvironmentControl;
  onChooseFiles: () => void;
}

/** The plus button with its menu, and the two menus that open from it in the same place. */
export function AddMenu({ scope, environment, onChooseFiles }: AddMenuProps) {
  const { task, layer, openLayer, closeLayer } = scope;
  const [button, place] = useMenuButton('left');
  // A function, so the entries are built only when the add menu is drawn, with the mode,
  // environment and profile the task has at that moment.
  const entries = (): MenuEntry[] => [
    { label: '添加附件', icon: <PaperclipIcon />, run: onChooseFiles },
    { label: '目标 · 设置持续任务', icon: <TargetIcon />, run: scope.onGoal },
    {
      label: task.interactionMode === 'plan' ? '退出计划模式' : '进入计划模式',
      icon: <ListChecksIcon />,
      disabled: scope.isLocked,
      run: () => togglePlanMode(scope),
    },
    'separator',
    {
      label: `任务工作环境 · ${environmentName(task)}`,
      icon: task.environment.mode === 'worktree' ? <TreeStructureIcon /> : <DesktopIcon />,
      // Replaces the add menu by naming another layer; the place from the plus button is reused,
      // so the next menu appears where this one was.
      run: () => openLayer('environment'),
    },
    { label: '项目上下文', icon: <FilesIcon />, run: scope.onFiles },
    { label: `专业模式 · ${task.professionalProfile}`, icon: <PlantIcon />, run: () => openLayer('profile') },
    { label: '技能', icon: <PuzzlePieceIcon />, run: scope.onSkills },
    'separator',
    { label: '任务上下文', icon: <GaugeIcon />, run: () => openLayer('context') },
    { label: '推理设置', icon: <BrainIcon />, run: () => openLayer('reasoning') },
    { label: '运行状态', icon: <PulseIcon />, run: () => openLayer('status') },
  ];
  return (
    <>
      <IconButton
        ref={button}
        label={'添加文件等内容  @'}
        aria-haspopup="menu"
        aria-expanded={layer === 'add'}
        onClick={() => scope.toggleLayer('add')}
      >
        <PlusIcon />
      </IconButton>
      {layer === 'add' && (
        <Menu
          label="添加文件等内容"
          entries={entries()}
          place={place}
          opener={button}
          onClose={() => closeLayer('add')}
        />
      )}
      {layer === 'profile' && (
        <Menu label="专业模式" entries={profileEntries(scope)} place={place} onClose={() => closeLayer('profile')} />
      )}
      {layer === 'environment' && <EnvironmentMenu scope={scope} control={environment} place={place} />}
    </>
  );
}

function profileEntries({ task, requests, onTask, onUpdateSettings, onToast }: ComposerScope): MenuEntry[] {
  // Nothing changes in advance: the tick stays on the old profile until the answer has come back
  // and the parent passes the new task down. A failure leaves task and settings untouched and
  // shows a toast.
  const choose = (professionalProfile: string) =>
    void requests.setTaskProfessionalProfile({ taskId: task.id, professionalProfile }).then(
      (answer) => {
        // The answer carries both, because the request returns settings along with the task;
        // passing on only the task would leave the parent's settings behind.
        onTask(answer.task);
        onUpdateSettings(answer.settings);
      },
      (error: unknown) => onToast(failureText(error, '专业模式切换失败'), 'failure'),
    );
  return [
    { heading: '专业模式' },
    ...professionalProfiles.map((name) => ({
      label: name,
      checked: name === task.professionalProfile,
      // The current profile can be chosen too, which sends the same request again.
      run: () => choose(name),
    })),
  ];
}
