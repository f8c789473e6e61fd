/**
 * Uses the machine's time zone; text that isn't a date gives "Invalid Date".
 */
export function formatDateTime(time: string): string {
  return new Date(time).toLocaleString('zh-CN', { hourCycle: 'h23' });
}
