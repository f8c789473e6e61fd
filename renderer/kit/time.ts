/**
 * Reads, orders and words times for the interface: distances from now, running and finished
 * durations, and clock times. The formatters that parse a text check for NaN, so an unreadable
 * time gives an empty label or zero seconds.
 */
const MINUTES_A_DAY = 1440;
const clockFormat = new Intl.DateTimeFormat('zh-CN', { hour: '2-digit', minute: '2-digit', hourCycle: 'h23' });

/** Milliseconds since the epoch; an unreadable time counts as the oldest. */
export function timeValue(time: string | undefined): number {
  return Date.parse(time ?? '') || 0;
}

/** Orders ISO texts. */
export function newestFirst(first: string, second: string): number {
  // Comparing the texts matches the order in time only while they share one format and one offset.
  return first === second ? 0 : first < second ? 1 : -1;
}

/**
 * Units are rounded down: 119 minutes read as 1 hour, and 1440 as 1 day.
 */
function spanLabel(minutes: number): string {
  if (minutes < 60) return `${minutes} 分钟`;
  return minutes < MINUTES_A_DAY ? `${Math.floor(minutes / 60)} 小时` : `${Math.floor(minutes / MINUTES_A_DAY)} 天`;
}

export function formatRelativeTime(time: string): string {
  const minutes = Math.round((Date.now() - Date.parse(time)) / 60_000);
  // Must come before the comparison below, which is false for NaN and would let it into the label.
  if (Number.isNaN(minutes)) return '';
  return minutes < 1 ? '刚刚' : `${spanLabel(minutes)}前`;
}

/** For a time that is still to come, of which `formatRelativeTime` would say that it has just passed. */
export function formatTimeUntil(time: string): string {
  const minutes = Math.max(1, Math.round((Date.parse(time) - Date.now()) / 60_000));
  return Number.isNaN(minutes) ? '' : `${spanLabel(minutes)}后`;
}

export function formatElapsed(start: string, now = Date.now()): string {
  // A start in the future counts as zero, and so does an unreadable one, since `Math.max` passes
  // NaN on to `|| 0`.
  const total = Math.max(0, Math.floor((now - Date.parse(start)) / 1000)) || 0;
  const hours = Math.floor(total / 3600);
  const minutes = Math.floor((total % 3600) / 60);
  const seconds = total % 60;
  if (hours > 0) return `${hours}h ${minutes}m ${seconds}s`;
  return minutes > 0 ? `${minutes}m ${seconds}s` : `${seconds}s`;
}

export function formatClockTime(time: string): string {
  const instant = Date.parse(time);
  return Number.isNaN(instant) ? '' : clockFormat.format(instant);
}

export function formatDuration(durationMs: number | undefined): string {
  if (durationMs === undefined) return '进行中';
  if (durationMs < 1000) return `${durationMs} ms`;
  if (durationMs < 60_000) return `${(durationMs / 1000).toFixed(durationMs < 10_000 ? 1 : 0)} s`;
  // Rounding before the split keeps the seconds below 60: 119 600 ms become 120 s and read `2m
  // 0s`, not `1m 60s`.
  const seconds = Math.round(durationMs / 1000);
  return `${Math.floor(seconds / 60)}m ${seconds % 60}s`;
}
