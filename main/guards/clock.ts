// The block that tells a model the real date and time before every request.

import { systemTimeZone } from '../../contracts/schedule.ts';

/**
 * With `h23` midnight is 00 and not 24, so the time always fits the date beside it.
 */
const CALENDAR_FIELDS: Intl.DateTimeFormatOptions = {
  year: 'numeric',
  month: '2-digit',
  day: '2-digit',
  weekday: 'long',
  hour: '2-digit',
  minute: '2-digit',
  second: '2-digit',
  hourCycle: 'h23',
};

/**
 * The defaults are read at each call, so a caller that omits `now` gets the current time. Local
 * and UTC lines come from the same instant.
 */
export function runtimeGroundingContext(now = new Date(), timeZone = systemTimeZone()): string {
  const { zone, date, weekday, time } = zonedParts(now, timeZone);
  return [
    '<runtime-grounding>',
    '本轮实际执行时间由 Quillfen 读取系统时钟，不来自模型记忆：',
    `- 当地日期：${date}（${weekday}）`,
    `- 当地时间：${time}`,
    `- IANA 时区：${zone}`,
    `- UTC 时刻：${now.toISOString()}`,
    '“今天”“现在”“本周”“截至目前”等相对时间均以上述时钟和时区为准。用户未指定时区时，不得改用模型训练日期或自行假定日期。',
    '对“最新/当前/实时/现任/现行/今天”等可变事实，必须使用实时检索工具核验；时钟本身可直接用于回答日期和时间。如果检索失败或证据不足，必须明说“未能实时核验”，不得凭记忆补齐。',
    '</runtime-grounding>',
  ].join('\n');
}

function zonedParts(now: Date, timeZone: string) {
  const { zone, format } = calendarFormat(timeZone);
  // The separators all share the key `literal` and overwrite one another, which is harmless as
  // only the named fields are read. Joining these by hand gives 2024-03-05 whatever punctuation
  // the locale uses.
  const { year, month, day, weekday, hour, minute, second } = Object.fromEntries(
    format.formatToParts(now).map(({ type, value }) => [type, value]),
  );
  return { zone, date: [year, month, day].join('-'), weekday, time: [hour, minute, second].join(':') };
}

/**
 * The constructor throws on an unknown zone. The zone is returned with its format so that the
 * printed name is the one the time was computed in, also after falling back to UTC.
 */
function calendarFormat(zone: string): { zone: string; format: Intl.DateTimeFormat } {
  try {
    return { zone, format: new Intl.DateTimeFormat('zh-CN', { ...CALENDAR_FIELDS, timeZone: zone }) };
  } catch {
    // The zone is unknown to this system.
    return { zone: 'UTC', format: new Intl.DateTimeFormat('zh-CN', { ...CALENDAR_FIELDS, timeZone: 'UTC' }) };
  }
}
