// Dates as pages and feeds write them. The platform's own parser would take "Volume 12" for a date, and a day without a
// zone for local midnight, which in China is the day before.

const MONTHS = [
  'january',
  'february',
  'march',
  'april',
  'may',
  'june',
  'july',
  'august',
  'september',
  'october',
  'november',
  'december',
];
const ZONE_HOURS: Record<string, number> = {
  z: 0,
  ut: 0,
  utc: 0,
  gmt: 0,
  edt: -4,
  est: -5,
  cdt: -5,
  cst: -6,
  mdt: -6,
  mst: -7,
  pdt: -7,
  pst: -8,
};
const MAX_DATE_CHARS = 80;

const YEAR = String.raw`(?<year>[12]\d{3})`;
const MONTH_NAME = String.raw`(?<month>[a-z]{3,9}|\d{1,2}月)\.?`;
const DAY = String.raw`(?<day>\d{1,2})(?:st|nd|rd|th)?`;
const WEEKDAY = String.raw`(?:(?:(?:mon|tue|wed|thu|fri|sat|sun)[a-z]*|周.|星期.),? )?`;
const ZONE = String.raw` ?(?<zone>[a-z]{1,3})? ?(?:(?<sign>[+-])(?<zoneHours>\d{1,2}):?(?<zoneMinutes>\d{2})?)?(?: \(.*\))?`;
const TIME = String.raw`(?:(?:t|,? |(?<=日))(?<hour>\d{1,2}):(?<minute>\d{2})(?::(?<second>\d{2}(?:\.\d+)?))?(?: ?(?<half>[ap]m))?${ZONE})?`;

const DATE_FORMS = [
  String.raw`${YEAR}(?:[-/.年](?<month>\d{1,2})(?:[-/.月](?<day>\d{1,2})日?|月)?|年)?`,
  String.raw`${YEAR}(?<month>\d{2})(?<day>\d{2})`,
  `${YEAR}[ /-]${MONTH_NAME}(?:[ /-]${DAY})?`,
  `${WEEKDAY}${DAY}[ -]${MONTH_NAME},?[ -]${YEAR}`,
  `${WEEKDAY}${MONTH_NAME}(?: ${DAY})?,? ${YEAR}`,
].map((form) => new RegExp(`^${form}${TIME}$`));

type DateParts = Partial<Record<string, string>>;

function monthIndex(month: string): number {
  return /^\d/.test(month) ? Number.parseInt(month, 10) - 1 : MONTHS.findIndex((name) => name.startsWith(month));
}

/** Minutes from midnight UTC; not a number for a time that doesn't exist. A time without a zone counts as UTC. */
function minutesOfDay({
  hour = '0',
  minute = '0',
  half,
  zone = 'z',
  sign,
  zoneHours = '0',
  zoneMinutes = '0',
}: DateParts): number {
  if (Number(hour) > 24 || Number(minute) > 59) return Number.NaN;
  const hours = half ? (Number(hour) % 12) + (half === 'pm' ? 12 : 0) : Number(hour);
  const offset = sign
    ? Number(`${sign}1`) * (Number(zoneHours) * 60 + Number(zoneMinutes))
    : (ZONE_HOURS[zone] ?? Number.NaN) * 60;
  return hours * 60 + Number(minute) - offset;
}

/** The instant as ISO text, or nothing for what is no date. A date without a time is midnight UTC. */
export function safeDate(value: unknown): string | undefined {
  if (typeof value !== 'string') return undefined;
  const text = value.trim().slice(0, MAX_DATE_CHARS).replace(/\s+/g, ' ').toLowerCase();
  const parts: DateParts | undefined = DATE_FORMS.map((form) => form.exec(text)).find(Boolean)?.groups;
  if (!parts) return undefined;
  const month = monthIndex(parts.month ?? '1');
  const midnight = new Date(Date.UTC(Number(parts.year), month, Number(parts.day ?? 1)));
  const instant = midnight.getTime() + minutesOfDay(parts) * 60_000 + Math.round(Number(parts.second ?? 0) * 1_000);
  return midnight.getUTCMonth() === month && !Number.isNaN(instant) ? new Date(instant).toISOString() : undefined;
}
