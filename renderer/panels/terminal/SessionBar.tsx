/*
 * Draws the strip above a terminal: state, shell, folder and process on one side, buttons to
 * restart, clear and halt it on the other. It keeps no state; all it shows and calls comes from
 * the TerminalControl handed in. The last button follows the busy flag: it interrupts the command
 * while one runs and stops the whole session otherwise.
 */
import { ArrowsClockwiseIcon, BroomIcon, HandPalmIcon, StopIcon, TerminalWindowIcon } from '@phosphor-icons/react';
import type { TerminalStatus } from '../../../contracts/terminal.ts';
import { classNames, IconButton, modifierKeyLabel, shellLabel } from '../../kit/kit.ts';
import type { TerminalControl } from './use-terminal.ts';

const statusSigns: Record<TerminalStatus, { label: string; tone?: string }> = {
  running: { label: '运行中', tone: 'info' },
  ready: { label: '已连接', tone: 'good' },
  starting: { label: '启动中' },
  failed: { label: '启动失败', tone: 'danger' },
  exited: { label: '已停止' },
};

export function SessionBar({ terminal, folder }: { terminal: TerminalControl; folder: string }) {
  const { view, busy } = terminal;
  // Until the first snapshot has come there is no view, and the bar reads as 'exited': no tone, so
  // the dot is drawn hollow.
  const { label, tone } = statusSigns[view?.status ?? 'exited'];
  return (
    <header className="toolbar terminal-bar">
      <span className={classNames('sign', tone)} role="status">
        <span className={classNames('dot', !tone && 'hollow')} />
        {label}
      </span>
      <TerminalWindowIcon />
      <span className="aside clip spring" title={folder}>{`${view?.shell ?? shellLabel} · ${folder}`}</span>
      <span className="aside terminal-process">{view?.pid ? `PID ${view.pid}` : '任务专属会话'}</span>
      <IconButton label="重启会话" disabled={terminal.loading} onClick={terminal.restart}>
        <ArrowsClockwiseIcon />
      </IconButton>
      <IconButton label={`清空终端记录（${modifierKeyLabel}+L）`} onClick={terminal.clear}>
        <BroomIcon />
      </IconButton>
      <IconButton label={busy ? '中断当前命令' : '停止会话'} onClick={busy ? terminal.interrupt : terminal.stop}>
        {busy ? <HandPalmIcon /> : <StopIcon />}
      </IconButton>
    </header>
  );
}
