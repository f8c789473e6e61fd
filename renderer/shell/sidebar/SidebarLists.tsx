/*
 * Draws the normal content of the sidebar: pinned entries, projects, recent tasks, the archive and
 * a link to the files. Preferences, active tasks, workspaces and read marks are combined into
 * sections once, in SidebarLists, and the three main parts each take their share of that one
 * result. The drag state is computed from the same sections and reaches the parts as props, while
 * the drag actions travel by context. The container element is shared by the row slides and the
 * hover preview.
 */
import { ArchiveIcon, FolderPlusIcon, HardDrivesIcon, PlusIcon } from '@phosphor-icons/react';
import { useRef, useState } from 'react';
import { IconButton } from '../../kit/kit.ts';
import { useReadMarks, useShell, useShellState } from '../shell-context.ts';
import { selectActiveTasks, selectArchivedTasks } from '../state/selectors.ts';
import { type SidebarPreferences, useSidebarPreferences } from './preferences.ts';
import { useRowSlides } from './row-slides.ts';
import { SHORT_LIST_LENGTH, ShowAllButton } from './ShowAllButton.tsx';
import { SidebarHoverPreview } from './SidebarHoverPreview.tsx';
import { SidebarProjectGroup } from './SidebarProjectGroup.tsx';
import { Caret, SidebarSection } from './SidebarSection.tsx';
import { TaskRows } from './SidebarTaskRow.tsx';
import { buildSections, type SidebarSections } from './sections.ts';
import { SidebarDragContext, useSidebarDrag } from './sidebar-drag.ts';

/**
 * What the three main sections have in common. Each picks its own part of sections and passes the
 * rest on to its rows.
 */
interface SectionProps {
  sections: SidebarSections;
  preferences: SidebarPreferences;
  draggedKey?: string;
  dropTargetKey?: string;
}

/**
 * Shows the first five entries until all are asked for: with 8 pinned, 5 are drawn, while the
 * section's count stays at 8. Rows can be dragged only under the manual sort, the one in which an
 * order made by hand is what counts.
 */
function PinnedSection({ sections: { pinned }, ...shared }: SectionProps) {
  const { pinnedOpen, pinnedSort } = shared.preferences;
  const [allShown, setAllShown] = useState(false);
  const draggable = pinnedSort.value === 'manual';
  return (
    <SidebarSection title="置顶" count={pinned.length} open={pinnedOpen} sortLabel="置顶内容排序方式" sort={pinnedSort}>
      {(allShown ? pinned : pinned.slice(0, SHORT_LIST_LENGTH)).map((entry) =>
        entry.kind === 'task' ? (
          <TaskRows
            key={entry.key}
            tasks={[entry.task]}
            place="pinned"
            draggable={draggable}
            draggedKey={shared.draggedKey}
          />
        ) : (
          <SidebarProjectGroup key={entry.key} entry={entry} draggable={draggable} {...shared} />
        ),
      )}
      <ShowAllButton count={pinned.length} shown={allShown} onChange={setAllShown} />
    </SidebarSection>
  );
}

/**
 * Depends on no props, so one element made at load time serves every render.
 */
const folderOverlay = (
  <div className="folder-drop drop-target">
    <strong>释放以打开项目文件夹</strong>
    <small>文件夹会加入左侧栏，原文件不会移动</small>
  </div>
);

function ProjectSection({ sections: { projects }, folderOver, ...shared }: SectionProps & { folderOver: boolean }) {
  const shell = useShell();
  const { projectsOpen, projectSort } = shared.preferences;
  // Asks the recorded workspaces and not the entries of this section. The section can be empty
  // while folders are on record, and the note must not claim then that none was opened.
  const noProject = useShellState((state) => state.settings.recentWorkspaces.length === 0);
  return (
    <SidebarSection
      title="项目"
      count={projects.length}
      open={projectsOpen}
      sortLabel="项目排序方式"
      sort={projectSort}
      overlay={folderOver && folderOverlay}
      action={
        <IconButton className="small" label="打开项目文件夹" onClick={shell.openProjectAndStartTask}>
          <PlusIcon />
        </IconButton>
      }
    >
      {projects.map((entry) => (
        <SidebarProjectGroup key={entry.key} entry={entry} draggable={projectSort.value === 'manual'} {...shared} />
      ))}
      {noProject && <p className="note">尚未打开项目文件夹</p>}
      <button type="button" className="row" onClick={shell.openProjectAndStartTask}>
        <FolderPlusIcon />
        <span className="label">打开项目文件夹</span>
      </button>
    </SidebarSection>
  );
}

/**
 * An empty section has two explanations. If there are no ordered tasks at all, the note says that
 * no task matches; with 4 ordered tasks and none of them recent, it says that they all stand under
 * projects or pinned.
 */
function RecentSection({
  sections: { recent, orderedTasks },
  preferences: { recentOpen, recentSort },
  draggedKey,
}: SectionProps) {
  const shell = useShell();
  return (
    <SidebarSection
      title="最近"
      count={recent.length}
      open={recentOpen}
      sortLabel="最近任务排序方式"
      sort={recentSort}
      action={
        <IconButton className="small" label="新建任务" onClick={() => shell.newTaskCommand()}>
          <PlusIcon />
        </IconButton>
      }
    >
      <TaskRows
        tasks={recent.map(({ task }) => task)}
        place="recent"
        draggable={recentSort.value === 'manual'}
        draggedKey={draggedKey}
      />
      {recent.length === 0 && (
        <p className="note">{orderedTasks.length === 0 ? '没有匹配的任务' : '任务均已归入项目或置顶'}</p>
      )}
    </SidebarSection>
  );
}

/**
 * The open state belongs to the caller, and SidebarLists only passes it through to the panel.
 */
export interface ArchivePanelProps {
  archiveOpen: boolean;
  onArchiveOpen: (open: boolean) => void;
}

/**
 * The count is shown even while the panel is closed, but the rows are mounted only when it is
 * open. They are given no drag props, so the archive takes no part in reordering.
 */
function ArchivePanel({ archiveOpen, onArchiveOpen }: ArchivePanelProps) {
  const tasks = useShellState(selectArchivedTasks);
  return (
    <div role="group" aria-label="已归档">
      <button type="button" className="row" aria-expanded={archiveOpen} onClick={() => onArchiveOpen(!archiveOpen)}>
        <ArchiveIcon />
        <span className="label">已归档</span>
        <span className="aside">{tasks.length}</span>
        <Caret open={archiveOpen} />
      </button>
      {archiveOpen &&
        (tasks.length > 0 ? <TaskRows tasks={tasks} place="archive" /> : <p className="note">暂无归档任务</p>)}
    </div>
  );
}

/**
 * Unwraps the value of each preference, since buildSections works on plain values and needs no
 * setters. The hooks among the arguments run in the same order on every render and must stay
 * unconditional. The sections are built again with each render of SidebarLists.
 */
function useSections({
  pinnedSort,
  projectSort,
  recentSort,
  pinnedProjects,
  projectOrder,
  pinnedOrder,
  taskOrder,
}: SidebarPreferences) {
  return buildSections(
    useShellState(selectActiveTasks),
    useShellState((state) => state.settings.recentWorkspaces),
    {
      pinnedSort: pinnedSort.value,
      projectSort: projectSort.value,
      recentSort: recentSort.value,
      pinnedProjects: pinnedProjects.value,
      projectOrder: projectOrder.value,
      pinnedOrder: pinnedOrder.value,
      taskOrder: taskOrder.value,
    },
    useReadMarks(),
  );
}

export function SidebarLists({ folderOver, ...archive }: ArchivePanelProps & { folderOver: boolean }) {
  const shell = useShell();
  const container = useRef<HTMLDivElement>(null);
  const preferences = useSidebarPreferences();
  const sections = useSections(preferences);
  // Splits the result in two: the actions go into the context for rows at any depth, and the rest,
  // such as the dragged key, is passed down as props with the sections.
  const { actions, ...dragState } = useSidebarDrag(sections, preferences);
  const shared = { sections, preferences, ...dragState };

  const { pinnedOpen, projectsOpen, recentOpen, projectOrder, pinnedOrder, taskOrder, allTasksShown } = preferences;
  // Hands over plain values and not the preference objects. The list has eight items on each
  // render, the project expansion and seven preferences, in a fixed order; these are settings that
  // open, close or reorder rows and so change where the others stand.
  useRowSlides(container, [
    useShellState((state) => state.projectExpansion),
    ...[pinnedOpen, projectsOpen, recentOpen, projectOrder, pinnedOrder, taskOrder, allTasksShown].map(
      ({ value }) => value,
    ),
  ]);

  // The preview stands outside the container. Its listeners that hide the card on a press are
  // bound to the container, so a press on the card's own button does not reach them and the button
  // still works.
  return (
    <SidebarDragContext value={actions}>
      <div ref={container} className="sidebar-sections">
        <PinnedSection {...shared} />
        <ProjectSection {...shared} folderOver={folderOver} />
        <RecentSection {...shared} />
        <ArchivePanel {...archive} />
        <button type="button" className="row" onClick={() => shell.openTool('files')}>
          <HardDrivesIcon />
          <span className="label">本地文件</span>
        </button>
      </div>
      <SidebarHoverPreview rows={container} />
    </SidebarDragContext>
  );
}
