/*
 * Edits the two stored interpreter paths in one form and saves them together. Typed text lives in
 * a local draft beside the stored values it started from. Submitting saves the trimmed paths, then
 * shows a toast and calls onSaved.
 */
import { type SubmitEvent, useState } from 'react';
import { isMacPlatform, platformName, Spinner, TextButton, useRequests } from '../../kit/kit.ts';
import { useShell } from '../../shell/shell-context.ts';
import { FieldLine, SettingGroup } from '../pieces/pieces.ts';
import { useSaveSettings } from '../settings/use-save-settings.ts';

/**
 * Decides only which file names the placeholders mention.
 */
const searchesExeFiles = !isMacPlatform && platformName !== 'Linux';

const FIELDS = [
  {
    setting: 'pythonPath',
    label: 'Python',
    placeholder: searchesExeFiles ? '自动发现 py.exe / python.exe' : '自动发现 python3 / python',
  },
  {
    setting: 'rscriptPath',
    label: 'Rscript',
    placeholder: searchesExeFiles ? '自动发现 Rscript.exe' : '自动发现 Rscript',
  },
] as const;

interface InterpreterPathsProps {
  /** As stored; empty for automatic discovery. */
  pythonPath: string;
  rscriptPath: string;
  /**
   * Runs only after the save has resolved; a rejected save skips both the success toast and this
   * call.
   */
  onSaved: () => void;
}

/**
 * The rest pattern builds a new `stored` object on each render, so it can't be compared by
 * identity.
 */
export function InterpreterPaths({ onSaved, ...stored }: InterpreterPathsProps) {
  const shell = useShell();
  const saveSettings = useSaveSettings();
  const { isBusy, send } = useRequests(shell.showToast);
  const [draft, setDraft] = useState({ base: stored, typed: stored });
  // Setting state during render restarts the draft before outdated text is shown. Comparing values
  // field by field keeps this from looping, and a changed stored path discards unsaved typing in
  // both fields.
  if (FIELDS.some(({ setting }) => draft.base[setting] !== stored[setting])) setDraft({ base: stored, typed: stored });

  const save = (event: SubmitEvent) => {
    event.preventDefault();
    const { pythonPath, rscriptPath } = draft.typed;
    send('保存统计运行时失败', async () => {
      await saveSettings({ pythonPath: pythonPath.trim(), rscriptPath: rscriptPath.trim() });
      shell.showToast('统计运行时路径已保存并重新检查');
      onSaved();
    });
  };

  return (
    <SettingGroup title="运行时路径" hint="留空时自动发现；如电脑上有多个环境，可指定解释器完整路径。">
      <form className="form interpreter-paths" onSubmit={save}>
        {FIELDS.map(({ setting, label, placeholder }) => (
          <FieldLine key={setting} label={label}>
            <input
              className="input"
              spellCheck={false}
              placeholder={placeholder}
              value={draft.typed[setting]}
              onChange={({ target }) => setDraft({ ...draft, typed: { ...draft.typed, [setting]: target.value } })}
            />
          </FieldLine>
        ))}
        <footer>
          <p className="hint">自动发现会优先选择统计依赖最完整的 Python；多环境时也可指定完整路径。</p>
          <TextButton type="submit" disabled={isBusy}>
            {isBusy && <Spinner />}
            保存并验证
          </TextButton>
        </footer>
      </form>
    </SettingGroup>
  );
}
