import type { AutomationSchedule } from '../../contracts/automations.ts';

const HOUR_MS = 3_600_000;
const frequencyUnits: Record<string, string> = { MINUTELY: '分钟', HOURLY: '小时', WEEKLY: '周', MONTHLY: '月' };

export const weekdayCodes = [
  { code: 'MO', label: '周一' },
  { code: 'TU', label: '周二' },
  { code: 'WE', label: '周三' },
  { code: 'TH', label: '周四' },
  { code: 'FR', label: '周五' },
  { code: 'SA', label: '周六' },
  { code: 'SU', label: '周日' },
] as const;

/** YYYY-MM-DDTHH:MM in the zone, by default the system's. */
export function toZonedWallClock(instant: Date | string | number, timeZone?: string): string {
  // Swedish writes dates in the ISO order.
  return new Date(instant).toLocaleString('sv-SE', { timeZone }).slice(0, 16).replace(' ', 'T');
}

/** Where a new automation's draft starts. */
export function defaultNextRunTime(): string {
  return toZonedWallClock(Date.now() + HOUR_MS);
}

export function scheduleSummaryLabel(schedule: AutomationSchedule): string {
  if (schedule.type === 'once') {
    const format = {
      timeZone: schedule.timezone,
      month: 'numeric',
      day: 'numeric',
      hour: '2-digit',
      minute: '2-digit',
    } as const;
    return `单次 · ${new Date(schedule.runAt).toLocaleString('zh-CN', format)}`;
  }
  const part = (name: string) => new RegExp(`(?:^|[:;])${name}=([^;]+)`).exec(schedule.rrule)?.[1];
  const unit = frequencyUnits[part('FREQ') ?? ''] ?? '天';
  const interval = Number(part('INTERVAL') ?? 1);
  const rhythm = interval === 1 ? `每${unit}` : `每 ${interval} ${unit}`;
  const hour = part('BYHOUR');
  return hour ? `${rhythm} · ${hour.padStart(2, '0')}:${(part('BYMINUTE') ?? '0').padStart(2, '0')}` : rhythm;
}
