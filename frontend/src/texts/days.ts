import { currentLanguage, formatDay } from ".";
import { normalizeText } from "./textSearch";

/** Returns today's date in the format of tasks, such as 2026-11-20. */
export const today = (now = new Date()) =>
  [now.getFullYear(), now.getMonth() + 1, now.getDate()].map((part) => String(part).padStart(2, "0")).join("-");

export const dayAfter = (days: number, now = new Date()) =>
  today(new Date(now.getFullYear(), now.getMonth(), now.getDate() + days));

/** Names of the next days, in the user's language and in English. */
function dayNames(now: Date): [name: string, day: string][] {
  const found: [string, string][] = [];
  for (const language of [currentLanguage(), "en"]) {
    const relative = new Intl.RelativeTimeFormat(language, { numeric: "auto" });
    const weekday = new Intl.DateTimeFormat(language, { weekday: "long" });
    for (const days of [0, 1, 2]) found.push([normalizeText(relative.format(days, "day")), dayAfter(days, now)]);
    for (let days = 1; days <= 7; days++) {
      const day = new Date(now.getFullYear(), now.getMonth(), now.getDate() + days);
      found.push([normalizeText(weekday.format(day)), today(day)]);
    }
  }
  return found;
}

function dateOf(year: number, month: number, date: number): string | undefined {
  const day = new Date(year, month - 1, date);
  return day.getMonth() === month - 1 && day.getDate() === date ? today(day) : undefined;
}

/** Parses a day such as "2026-11-20", "20.11.", "20. 11. 2027", "fri" or "tomorrow", also in the user's language. */
export function readDay(text: string, now = new Date()): string | undefined {
  const written = normalizeText(text.trim());
  const exact = /^(\d{4})-(\d{1,2})-(\d{1,2})$/.exec(written);
  if (exact) return dateOf(Number(exact[1]), Number(exact[2]), Number(exact[3]));
  const short = /^(\d{1,2})\.\s*(\d{1,2})\.?\s*(\d{4})?$/.exec(written);
  if (short) {
    const [date, month, year] = short.slice(1).map(Number) as [number, number, number];
    if (year) return dateOf(year, month, date);
    const day = dateOf(now.getFullYear(), month, date);
    return day && day < today(now) ? dateOf(now.getFullYear() + 1, month, date) : day;
  }
  return written.length < 2 ? undefined : dayNames(now).find(([name]) => name.startsWith(written))?.[1];
}

/** Formats a time as "17:05". */
export const clockOf = (time: Date) => time.toTimeString().slice(0, 5);

/** Units that follow the hour in the supported languages, as in "19 Uhr 30", "19u30" or "19.30 hod." */
const unit = String.raw`(?:h(?:od|odin|eures?|oras?|rs)?|u(?:hr|ur)?)\.?`;
const times = new RegExp(
  String.raw`^(?:(?:ore|godz\.?)\s)?(\d{1,2}?)\s?(?:[:.,]|${unit})?\s?(\d{2})?\s?(?:${unit})?\s?(?:([ap])\.?\s?m?\.?)?$`,
);

/** Parses a time such as "0730", "7:30", "7" or "7.30 pm". Returns it as "07:30". */
export function readTime(text: string): string | undefined {
  const written = times.exec(normalizeText(text.trim()));
  if (!written) return;
  const [, hour, minute = "00", half] = written;
  const hours = half ? (Number(hour) % 12) + (half === "p" ? 12 : 0) : Number(hour);
  return hours < 24 && Number(minute) < 60 ? `${String(hours).padStart(2, "0")}:${minute}` : undefined;
}

export const isTime = (text: string) => readTime(text) === text;

/** Parses a task as the user types it: "Pay the rent /fri" is due on Friday. */
export function readTask(text: string, now = new Date()): { title: string; due?: string } {
  const [, title, day] = /^(.*\S)\s+\/(\S[^/]*)$/s.exec(text.trim()) ?? [];
  const due = day && readDay(day, now);
  return due ? { title: title!, due } : { title: text.trim() };
}

/** Returns options for choosing a day. `none` is the label of an option for no day, whose value is "". */
export const dayOptions = (none?: string) => [
  ...(none === undefined ? [] : [{ value: "", label: none }]),
  ...[0, 1, 2, 3, 4, 5, 6, 7, 14].map((days) => ({ value: dayAfter(days), label: formatDay(dayAfter(days)) })),
];

/** Adds the chosen day to the options if it is not among them. */
export const includeDayOption = (days: { value: string; label: string }[], due: string) =>
  days.some(({ value }) => value === due) ? days : [...days, { value: due, label: formatDay(due) }];

export function parseDayOptions(text: string) {
  const day = readDay(text);
  return day ? [{ value: day, label: formatDay(day), hint: day }] : [];
}
