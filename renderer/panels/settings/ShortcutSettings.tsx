/*
 * Lists the desktop commands with their keys and lets the user search, record, disable and reset
 * them. Each change builds a complete new overrides object and goes through save, which refuses
 * conflicts before anything is written. The rows are computed from the overrides in the shell's
 * state, so a new key appears once it has arrived there. While a row records, the root element
 * takes key presses in the capture phase, before the search field's own handler can see them.
 */
import { type FocusEvent, type KeyboardEvent, useState } from 'react';
import { type ShortcutCommandId, type ShortcutOverrides, shortcutCommands } from '../../../contracts/shortcuts.ts';
import {
  acceleratorFromEvent,
  findShortcutConflicts,
  formatAccelerator,
  isComposing,
  shortcutBindings,
  TextButton,
  useRequests,
} from '../../kit/kit.ts';
import { useShellState } from '../../shell/shell-context.ts';
import { Notice, SearchField } from '../pieces/pieces.ts';
import { matchesSettingsSearch } from './settings-search.ts';
import { useSaveSettings } from './use-save-settings.ts';

/** Neither a command of the window nor the browser itself may act on the key: Ctrl+W would close the window. */
function consume(event: KeyboardEvent): void {
  event.preventDefault();
  event.stopPropagation();
}

export function ShortcutSettings() {
  const saveSettings = useSaveSettings();
  const overrides = useShellState((state) => state.settings.shortcutOverrides);
  const [search, setSearch] = useState('');
  // One id, not a flag for each row, so at most one row can record at a time.
  const [recordingId, setRecordingId] = useState<ShortcutCommandId>();
  const { isBusy, error, run, clearError } = useRequests();

  // The conflict test covers the whole new set, not just the changed command. It throws inside the
  // request, so a refusal and a failed write are reported by the same route, and saveSettings is
  // not reached after a refusal.
  const save = (shortcutOverrides: ShortcutOverrides) =>
    void run('快捷键保存失败', async () => {
      if (findShortcutConflicts(shortcutOverrides).size > 0)
        throw new Error('该按键已被另一项命令占用，请先修改冲突项。');
      await saveSettings({ shortcutOverrides });
    });
  // Leaves the command's entry out instead of emptying it, since an empty list means disabled.
  // From { a: ['Ctrl+K'], b: [] }, resetting a saves { b: [] }.
  const reset = (id: ShortcutCommandId) => {
    const { [id]: _dropped, ...others } = overrides;
    save(others);
  };
  // A second press on the recording row stops it; a press on another row moves the recording
  // there.
  const toggleRecording = (id: ShortcutCommandId) => {
    clearError();
    setRecordingId(id === recordingId ? undefined : id);
  };

  // While recording, a key is consumed even if it yields no accelerator, so Tab cannot move the
  // focus away. Such a key leaves the recorder waiting; Escape ends it without a save. A usable
  // combination replaces the command's whole list with that single key.
  const recordKey = (event: KeyboardEvent) => {
    if (!recordingId) return;
    consume(event);
    const accelerator = acceleratorFromEvent(event);
    if (accelerator || event.key === 'Escape') setRecordingId(undefined);
    if (accelerator) save({ ...overrides, [recordingId]: [accelerator] });
  };
  // Keys pressed elsewhere no longer reach the recorder, so it must not seem to wait for them.
  const endRecordingOutside = ({ currentTarget, relatedTarget }: FocusEvent) => {
    // relatedTarget is null when the focus goes to nothing or leaves the window; contains(null) is
    // false, so that ends the recording too. Moving between buttons inside the panel does not.
    if (!currentTarget.contains(relatedTarget)) setRecordingId(undefined);
  };
  // A key that gives no accelerator is left alone and types into the field as usual, as is one
  // that belongs to an input method. The search text is formatted by the same function as the keys
  // in the rows, so the two can match.
  const searchByKey = (event: KeyboardEvent) => {
    const accelerator = isComposing(event) ? undefined : acceleratorFromEvent(event);
    if (!accelerator) return;
    consume(event);
    setSearch(formatAccelerator(accelerator));
  };

  // Disabled commands count as well, since their empty list is an entry too.
  const overridden = Object.keys(overrides).length;
  // The keys are worked out before the filter so that the search can look through them along with
  // the label, detail and category.
  const rows = shortcutCommands
    .map((command) => ({
      ...command,
      keys: shortcutBindings(overrides, command.id).map((key) => formatAccelerator(key)),
    }))
    .filter(({ label, detail, category, keys }) =>
      matchesSettingsSearch(search, [[label, detail, category, ...keys].join(' ')]),
    );

  // The last button of a row depends on whether an entry exists, not on whether keys are shown. A
  // disabled command has an entry with an empty list, so it offers the reset and not a second
  // disabling.
  return (
    <div className="shortcut-settings" onKeyDownCapture={recordKey} onBlur={endRecordingOutside}>
      <div className="add">
        <SearchField label="搜索命令，或直接按下快捷键" value={search} onChange={setSearch} onKeyDown={searchByKey} />
        <TextButton className="large" disabled={isBusy || overridden === 0} onClick={() => save({})}>
          全部重置
        </TextButton>
      </div>
      <header className="summary">
        <p>
          <strong>{shortcutCommands.length} 项桌面命令</strong>
          <span className="hint">键位保存在本机；冲突会在写入前拦截。</span>
        </p>
        <span className="aside">{overridden > 0 ? `${overridden} 项已自定义` : '使用默认键位'}</span>
      </header>
      <ul>
        {rows.map(({ id, category, label, detail, keys }) => (
          <li key={id} aria-label={label} aria-current={id === recordingId || undefined}>
            <span className="aside">{category}</span>
            <p>
              {label}
              <small>{detail}</small>
            </p>
            <span className="keys">
              {keys.map((key) => (
                <kbd key={key} className="cap">
                  {key}
                </kbd>
              ))}
              {keys.length === 0 && <span className="aside">已禁用</span>}
            </span>
            <TextButton className="record" disabled={isBusy} onClick={() => toggleRecording(id)}>
              {id === recordingId ? '请按键…' : '录入'}
            </TextButton>
            <TextButton
              className="quiet"
              disabled={isBusy}
              onClick={() => (id in overrides ? reset(id) : save({ ...overrides, [id]: [] }))}
            >
              {id in overrides ? '重置' : '禁用'}
            </TextButton>
          </li>
        ))}
      </ul>
      {rows.length === 0 && <p className="hint">没有匹配的命令</p>}
      <footer>
        {recordingId && <p role="status">请按下包含 Ctrl 的组合键；按 Esc 取消。新键位会立即保存。</p>}
        <Notice tone="danger">{error}</Notice>
      </footer>
    </div>
  );
}
