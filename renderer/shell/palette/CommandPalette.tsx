/*
 * Draws a modal with a search field, two mode tabs and a keyboard-driven list of either commands
 * or tasks. The body keeps the typed text and the highlighted position as local state, and on each
 * render useRows turns the text into rows of one shape, so drawing and key handling work alike in
 * both modes. Enter or a click calls the row's run, which goes on to the shell. A change of mode
 * or initial query remounts the body, so neither text nor highlight carries over.
 */
import './palette.css';

import { ArchiveIcon, MagnifyingGlassIcon, NoteIcon, PushPinIcon } from '@phosphor-icons/react';
import { type KeyboardEvent, type ReactNode, useEffect, useId, useState } from 'react';
import { flushSync } from 'react-dom';
import type { TaskSearchResult } from '../../../contracts/task.ts';
import {
  classNames,
  EmptyState,
  formatRelativeTime,
  isComposing,
  Modal,
  Spinner,
  shortcutHint,
} from '../../kit/kit.ts';
import { useShell, useShellState } from '../shell-context.ts';
import { selectListedTask, selectTaskLists } from '../state/selectors.ts';
import type { PaletteMode } from '../state/shell-state.ts';
import { matchingCommands } from './palette-commands.ts';
import { paletteMatchKindLabels, useTaskSearch } from './task-search.ts';

const modes = {
  commands: {
    label: '命令菜单',
    tab: '命令',
    shortcut: 'commandPalette',
    placeholder: '输入命令名称…',
    empty: { title: '没有匹配的命令', text: '换一个更短的关键词。' },
  },
  tasks: {
    label: '搜索历史任务',
    tab: '历史任务',
    shortcut: 'searchTasks',
    placeholder: '搜索标题、对话正文、成果、目标或 Git 分支…',
    empty: { title: '没有找到相关任务', text: '可尝试任务中的原句、成果名称或 Git 分支名。' },
  },
} as const;

/**
 * Other keys look up undefined despite the declared type, and handleKey relies on that being
 * falsy.
 */
const STEPS: Record<string, number> = { ArrowDown: 1, ArrowUp: -1 };

interface Row {
  /**
   * Task id or command id; React needs it to be unique within one list.
   */
  key: string;
  content: ReactNode;
  run: () => void;
}

/**
 * A pinned icon wins over the archived one, but the archived label still shows among the facts, as
 * in "标题 · main · 已归档".
 */
function TaskResult({ result }: { result: TaskSearchResult }) {
  const facts = [paletteMatchKindLabels[result.matchKind], result.branch, result.archived && '已归档'];
  return (
    <>
      {result.pinned ? <PushPinIcon weight="fill" /> : result.archived ? <ArchiveIcon /> : <NoteIcon />}
      <span className="label">
        {result.title}
        {result.preview !== result.title && <small>{result.preview}</small>}
      </span>
      <span className="aside">
        <time>{formatRelativeTime(result.updatedAt)}</time>
        <span className="clip">{facts.filter(Boolean).join(' · ')}</span>
      </span>
    </>
  );
}

/**
 * All hooks run before the mode is looked at, because React needs the same hook order on every
 * render.
 */
function useRows(mode: PaletteMode, input: string): { rows: Row[]; busy: boolean } {
  const shell = useShell();
  const selectedTask = useShellState(selectListedTask);
  const overrides = useShellState((state) => state.settings.shortcutOverrides);
  // In command mode the empty query keeps useTaskSearch from calling the bridge.
  const { results, busy } = useTaskSearch(useShellState(selectTaskLists).topLevel, mode === 'tasks' ? input : '');

  if (mode === 'tasks') {
    // The palette is cleared through goToTask, not by closePalette beforehand as for commands.
    const open = (taskId: string) => void shell.revealTask(taskId, (id) => shell.goToTask(id, { palette: undefined }));
    return {
      rows: results.map((result) => ({
        key: result.taskId,
        content: <TaskResult result={result} />,
        run: () => open(result.taskId),
      })),
      busy,
    };
  }
  const rows = matchingCommands(shell, selectedTask, input).map(
    ({ id, label, detail, icon: Sign, shortcut, keepsOpen, run }) => {
      const keys = shortcut && shortcutHint(overrides, shortcut);
      return {
        key: id,
        content: (
          <>
            <Sign />
            <span className="label">
              {label}
              <span className="aside">{detail}</span>
            </span>
            {keys && <kbd>{keys}</kbd>}
          </>
        ),
        run: () => {
          // The palette hands the focus back first, so that what the command opens can take it.
          if (!keepsOpen) flushSync(shell.closePalette);
          // Without flushSync, React would put off the closing render until the event handler had
          // returned, after this call.
          run();
        },
      };
    },
  );
  return { rows, busy: false };
}

/**
 * An undefined matchCount hides the counter, while 0 is shown as a real result.
 */
function ModeTabs({ mode, matchCount }: { mode: PaletteMode; matchCount?: number }) {
  const shell = useShell();
  const overrides = useShellState((state) => state.settings.shortcutOverrides);
  return (
    <div className="tabs" role="tablist">
      {(['commands', 'tasks'] as const).map((id) => (
        <button
          key={id}
          type="button"
          className="tab"
          role="tab"
          aria-selected={id === mode}
          onClick={() => shell.openPalette(id)}
        >
          {modes[id].tab} <kbd>{shortcutHint(overrides, modes[id].shortcut)}</kbd>
        </button>
      ))}
      {matchCount !== undefined && <span className="aside">{matchCount} 个匹配</span>}
    </div>
  );
}

function PaletteBody({ mode, initialQuery }: { mode: PaletteMode; initialQuery: string }) {
  const listId = useId();
  const [input, setInput] = useState(initialQuery);
  // May point past the end when the list shrinks; read index instead.
  const [wantedIndex, setWantedIndex] = useState(0);
  const { rows, busy } = useRows(mode, input);
  // With wantedIndex 5 and three rows this gives 2; with no rows, min gives -1 and max lifts it to
  // 0.
  const index = Math.max(0, Math.min(wantedIndex, rows.length - 1));
  const rowId = (place: number) => `${listId}-${place}`;
  const { placeholder, empty } = modes[mode];

  // listId is stable, so this runs once per mount and also focuses the new input after a tab
  // change.
  useEffect(() => document.getElementById(`${listId}-input`)?.focus(), [listId]);

  const selectRow = (place: number) => {
    setWantedIndex(place);
    // Row ids go by position, so the element is found before the new highlight is rendered.
    document.getElementById(rowId(place))?.scrollIntoView({ block: 'nearest' });
  };
  const handleKey = (event: KeyboardEvent) => {
    const step = STEPS[event.key];
    // An Enter that confirms an input method's candidate must not run the highlighted row.
    if (isComposing(event) || (!step && event.key !== 'Enter')) return;
    event.preventDefault();
    // Adding the length makes the step wrap: of five rows, up from 0 gives 4 and down from 4 gives
    // 0. With no rows, the remainder is NaN and falls back to 0.
    if (step) selectRow((index + step + rows.length) % rows.length || 0);
    else rows[index]?.run();
  };

  return (
    <>
      <label className="palette-input">
        {busy ? <Spinner className="large" /> : <MagnifyingGlassIcon className="icon large" />}
        <input
          id={`${listId}-input`}
          role="combobox"
          aria-label={placeholder}
          aria-expanded
          aria-controls={listId}
          aria-activedescendant={rows.length > 0 ? rowId(index) : undefined}
          placeholder={placeholder}
          value={input}
          spellCheck={false}
          data-autofocus
          onChange={(event) => {
            setInput(event.target.value);
            // New text means a new list, so the highlight returns to the first row.
            selectRow(0);
          }}
          onKeyDown={handleKey}
        />
        <kbd className="cap">Esc</kbd>
      </label>
      <ModeTabs mode={mode} matchCount={mode === 'tasks' && input.trim() ? rows.length : undefined} />
      <div
        id={listId}
        className="palette-list"
        role="listbox"
        tabIndex={-1}
        onMouseDown={(event) => event.preventDefault()}
      >
        {rows.map(({ key, content, run }, place) => (
          <div
            key={key}
            id={rowId(place)}
            className={classNames('row', mode === 'tasks' && 'tall')}
            role="option"
            aria-selected={place === index}
            // Not on entering: a list that scrolls under a resting pointer would take the selection from the keys.
            onPointerMove={() => setWantedIndex(place)}
            onClick={run}
          >
            {content}
          </div>
        ))}
        {rows.length === 0 && <EmptyState icon={MagnifyingGlassIcon} {...empty} />}
      </div>
    </>
  );
}

/**
 * The key joins mode and query because useState reads initialQuery only at mount; without it, a
 * second opening with another query would keep the old text.
 */
export function CommandPalette({ mode, initialQuery }: { mode: PaletteMode; initialQuery: string }) {
  const shell = useShell();
  return (
    <Modal className="palette" backdropClassName="high" label={modes[mode].label} onClose={shell.closePalette}>
      <PaletteBody key={`${mode} ${initialQuery}`} mode={mode} initialQuery={initialQuery} />
      <footer>
        <span>
          <kbd className="cap">↑</kbd> <kbd className="cap">↓</kbd> 选择
        </span>
        <span>
          <kbd className="cap">Enter</kbd> 打开
        </span>
        <span>
          <kbd className="cap">Esc</kbd> 关闭
        </span>
        <span className="spring" />
        <span>全文索引保存在本机</span>
      </footer>
    </Modal>
  );
}
