/*
 * Draws one project in the sidebar: a header row that opens and closes, the project's tasks below
 * it, and one set of actions reached from the dots button or by a right click. Expansion is read
 * from the shell state, while pins and the choice to show the full list come from the sidebar
 * preferences. The whole group reports drag-over and drop to the shared drag context, but only the
 * header starts a drag of the project itself. The parent passes in the keys that mark a group as
 * dragged or as drop target.
 */
import {
  ArchiveIcon,
  ChecksIcon,
  DotsThreeIcon,
  FolderIcon,
  FolderOpenIcon,
  PencilSimpleIcon,
  PlusIcon,
  PushPinIcon,
  TrashIcon,
} from '@phosphor-icons/react';
import { use } from 'react';
import { classNames, clickOnEnterOrSpace, fileManagerLabel, IconButton, type MenuEntry } from '../../kit/kit.ts';
import type { Shell } from '../shell.ts';
import { useShell, useShellState } from '../shell-context.ts';
import { MenuButton } from './MenuButton.tsx';
import type { SidebarPreferences } from './preferences.ts';
import { isClickOnRow, useContextPlacement } from './row-pointer.ts';
import { SHORT_LIST_LENGTH, ShowAllButton } from './ShowAllButton.tsx';
import { SidebarMenu } from './SidebarMenu.tsx';
import { TaskRows } from './SidebarTaskRow.tsx';
import { type ProjectEntry, projectKey } from './sections.ts';
import { type DragSubject, SidebarDragContext } from './sidebar-drag.ts';

const MENU_WIDTH_PX = 224;

/**
 * The entries are rebuilt on each render, so the pin label and the list that the pin action writes
 * come from the same preferences value.
 */
function projectMenuEntries(
  shell: Shell,
  { project, pinned }: ProjectEntry,
  { pinnedProjects }: SidebarPreferences,
): MenuEntry[] {
  const { path } = project;
  // Taking this project out first serves both directions. With pins [a, b], unpinning a stores
  // [b], and pinning c stores [a, b, c]; a key that is already in the list moves to the end
  // instead of appearing twice.
  const others = pinnedProjects.value.filter((key) => key !== projectKey(project));
  return [
    {
      label: pinned ? '取消置顶' : '置顶',
      icon: <PushPinIcon weight={pinned ? 'fill' : 'regular'} />,
      run: () => pinnedProjects.set(pinned ? others : [...others, projectKey(project)]),
    },
    { label: '编辑', icon: <PencilSimpleIcon />, run: () => shell.openDialog({ kind: 'edit-project', path }) },
    'separator',
    {
      label: `在${fileManagerLabel}中打开`,
      icon: <FolderOpenIcon />,
      run: () => void shell.openProjectInFileManager(path),
    },
    'separator',
    { label: '全部标为已读', icon: <ChecksIcon />, run: () => shell.markProjectRead(path) },
    { label: '归档聊天', icon: <ArchiveIcon />, run: () => shell.openDialog({ kind: 'archive-project', path }) },
    'separator',
    { label: '移除项目', icon: <TrashIcon />, danger: true, run: () => shell.offerProjectRemoval(path) },
  ];
}

interface GroupProps {
  entry: ProjectEntry;
  preferences: SidebarPreferences;
  /**
   * Applies to the header row only; the task rows inside the group can be dragged regardless.
   */
  draggable: boolean;
  /**
   * Compared with the group's own entry key and also handed down to the task rows, so one value
   * marks whichever of them is being dragged.
   */
  draggedKey?: string;
  dropTargetKey?: string;
}

export function SidebarProjectGroup({ entry, preferences, draggable, draggedKey, dropTargetKey }: GroupProps) {
  const { project, tasks, pinned } = entry;
  const key = projectKey(project);
  const shell = useShell();
  const drag = use(SidebarDragContext);
  const menu = useContextPlacement();
  // A stored true or false wins, because `??` passes over only null and undefined. A group without
  // a stored value is open only if its key equals the lower-cased workspace path from the
  // settings.
  const expanded = useShellState(
    (state) => state.projectExpansion[key] ?? state.settings.workspacePath.toLowerCase() === key,
  );

  const { allTasksShown } = preferences;
  // A project without an entry shows the short list. The change handler copies the whole map and
  // replaces this one key, so the choices made for other projects survive.
  const allShown = allTasksShown.value[key] ?? false;
  const subject: DragSubject = { place: pinned ? 'pinned' : 'projects', key: entry.key, project };
  const menuLabel = `${project.name}的项目操作`;
  const menuEntries = projectMenuEntries(shell, entry, preferences);

  // The context menu stands beside the header row, not in it, so its clicks do not bubble into the
  // handler that toggles expansion. The `pinned:` prefix keeps reorder keys of pinned groups apart
  // from those of the ordinary list.
  return (
    <div
      className={classNames(
        'project-group',
        draggedKey === entry.key && 'dragging',
        dropTargetKey === entry.key && 'drop-target',
      )}
      data-reorder-key={`${pinned ? 'pinned:' : ''}${entry.key}`}
      onDragOver={(event) => drag?.over(event, subject)}
      onDragLeave={drag?.leave}
      onDrop={(event) => drag?.drop(event, subject)}
    >
      <div
        className="row project"
        role="button"
        tabIndex={0}
        aria-label={project.name}
        aria-expanded={expanded}
        title={draggable ? '拖动可调整顺序' : project.path}
        data-project-key={key}
        draggable={draggable}
        onClick={(event) => isClickOnRow(event) && shell.expandProject(key, !expanded)}
        onKeyDown={clickOnEnterOrSpace}
        onContextMenu={menu.onContextMenu}
        onDragStart={(event) => drag?.start(event, subject)}
        onDragEnd={drag?.end}
      >
        {expanded ? <FolderOpenIcon /> : <FolderIcon />}
        <span className="label" title={project.path}>
          {project.name}
        </span>
        <IconButton
          className="small"
          label={`在${project.name}中新建任务`}
          onClick={() => shell.newTaskInProject(project.path)}
        >
          <PlusIcon />
        </IconButton>
        <MenuButton label={menuLabel} entries={menuEntries} width={MENU_WIDTH_PX}>
          <DotsThreeIcon />
        </MenuButton>
      </div>
      {menu.place && (
        <SidebarMenu
          label={menuLabel}
          entries={menuEntries}
          width={MENU_WIDTH_PX}
          place={menu.place}
          onClose={menu.close}
        />
      )}
      {expanded && (
        <>
          <TaskRows
            tasks={allShown ? tasks : tasks.slice(0, SHORT_LIST_LENGTH)}
            place="group"
            draggable
            draggedKey={draggedKey}
          />
          <ShowAllButton
            count={tasks.length}
            shown={allShown}
            onChange={(shown) => allTasksShown.set({ ...allTasksShown.value, [key]: shown })}
          />
        </>
      )}
    </div>
  );
}
