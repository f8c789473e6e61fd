/*
 * Lets the user choose what the window's close button does, and quit the application at once. The
 * choice is saved as soon as it is made, through useSaveSettings, while the shell state remains
 * the source of the stored value. The quit button goes straight to the bridge and does nothing
 * where there is none.
 */
import { PowerIcon } from '@phosphor-icons/react';
import { useState } from 'react';
import type { WindowCloseBehavior } from '../../../contracts/settings.ts';
import { isMacPlatform, Spinner, TextButton, useRequests } from '../../kit/kit.ts';
import { useShellState } from '../../shell/shell-context.ts';
import { ChoiceGroup, Notice, SettingGroup } from '../pieces/pieces.ts';
import { useSaveSettings } from './use-save-settings.ts';

const closeBehaviors = [
  { value: 'minimize', label: '最小化窗口', hint: '推荐。关闭主窗口时将其最小化，后台任务继续运行。' },
  { value: 'quit', label: '退出 Quillfen', hint: '关闭前安全保存运行状态；正在执行的任务将建立中断点。' },
] as const;

export function GeneralSettings() {
  const saveSettings = useSaveSettings();
  const stored = useShellState((state) => state.settings.windowCloseBehavior);
  // Used while a save is running. Afterwards the stored value is shown again, so a failed save
  // needs no undo: with minimize stored, picking quit shows quit during the save and minimize once
  // it has failed.
  const [chosen, setChosen] = useState(stored);
  const { isBusy, error, run } = useRequests();

  const saveCloseBehavior = (windowCloseBehavior: WindowCloseBehavior) => {
    // Set before the save starts, so the busy control shows the new choice and not the old one.
    // The control is disabled meanwhile, which keeps two saves from overlapping.
    setChosen(windowCloseBehavior);
    void run('关闭按钮设置保存失败', () => saveSettings({ windowCloseBehavior }));
  };

  return (
    <>
      <h2 className="settings-heading">窗口与运行</h2>
      <SettingGroup
        title="关闭按钮行为"
        hint={`点击窗口${isMacPlatform ? '左上角' : '右上角'}的关闭按钮时执行以下操作。设置会立即保存。`}
        action={isBusy && <Spinner />}
      >
        <ChoiceGroup
          label="关闭按钮行为"
          choices={closeBehaviors}
          value={isBusy ? chosen : stored}
          disabled={isBusy}
          onChange={saveCloseBehavior}
        />
        <p className="hint settings-note">
          默认最小化窗口。再次启动 Quillfen 可重新打开；需要彻底结束程序时选择“退出 Quillfen”。
        </p>
      </SettingGroup>
      <SettingGroup
        title="结束本次运行"
        hint="安全保存当前任务状态后立即退出桌面应用。"
        action={
          <TextButton className="danger" onClick={() => window.quillfen?.windowAction('quit')}>
            <PowerIcon />
            立即退出 Quillfen
          </TextButton>
        }
      />
      <Notice tone="danger">{error}</Notice>
    </>
  );
}
