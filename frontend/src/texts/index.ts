import { texts as textModules } from "languages";
import { createStore, useStore } from "../bridge/store";
import languages from "./languages.json";

export { languages };
export type Language = keyof typeof languages;

/** A text, or its plural forms. */
type Translation = string | Partial<Record<Intl.LDMLPluralRule, string>>;
export type Table = Record<string, Translation>;

export interface Translations {
  texts: Table;
  failures: Record<string, string>;
}

export const isLanguage = (code: string | undefined): code is Language =>
  code !== undefined && Object.hasOwn(languages, code);

/** Returns the stored language, or else the first of the system's languages that Tavrel supports. */
export function detectLanguage(readChoice: () => string | null, preferred: readonly string[]): Language {
  try {
    const choice = readChoice() ?? undefined;
    if (isLanguage(choice)) return choice;
  } catch {
    return "cs";
  }
  return preferred.map((tag) => tag.split("-")[0]?.toLowerCase()).find(isLanguage) ?? "en";
}

const none: Translations = { texts: {}, failures: {} };
const current = createStore<{ language: Language } & Translations>({ language: "en", ...none });

let requested: Language = "en";

export async function setLanguage(language: Language): Promise<void> {
  requested = language;
  const { texts, failures } = await textModules[language]().then(
    (module) => module.default,
    () => none,
  );
  // Another language may have been chosen while this one was loading.
  if (requested !== language) return;
  current.set({ language, texts, failures });
  document.documentElement.lang = language;
}

export const currentLanguage = () => current.get().language;
export const currentFailures = () => current.get().failures;
export const useLanguage = () => useStore(current, ({ language }) => language);

const interpolate = (text: string, values: readonly (string | number)[]) =>
  values.length === 0 ? text : text.replace(/\{(\d)\}/g, (_, index) => String(values[Number(index)] ?? ""));

function translate(english: string, czech: string, count = 0): string {
  const { language, texts } = current.get();
  if (language === "en") return english;
  if (language === "cs") return czech;
  const translation = texts[english];
  if (translation === undefined) return english;
  if (typeof translation === "string") return translation;
  return translation[new Intl.PluralRules(language).select(count)] ?? translation.other ?? english;
}

/** Returns a text in the user's language. The values replace `{0}`, `{1}` … */
export const t = (english: string, czech: string, ...values: (string | number)[]): string =>
  interpolate(translate(english, czech), values);

/**
 * Returns a text with a number, which replaces `{0}`, in the right plural form. The English plural is the key in the
 * tables: `counted(n, ["{0} chat", "{0} chats"], ["{0} chat", "{0} chaty", "{0} chatů"])`.
 */
export function counted(
  count: number,
  [one, many]: [string, string],
  [single, few, more]: [string, string, string],
): string {
  const { language } = current.get();
  const english = language === "en" && count === 1 ? one : many;
  const czech = count === 1 ? single : count >= 2 && count <= 4 ? few : more;
  return interpolate(translate(english, czech, count), [formatNumber(count)]);
}

/**
 * Returns the locale for a language and the system's region: in Vienna, an English date has the day before the month,
 * too.
 */
export function localeOf(language: string, system: string): string {
  try {
    const { region } = new Intl.Locale(system).maximize();
    const local = `${language}-${region}`;
    if (new Intl.DateTimeFormat(local).resolvedOptions().locale === local) return local;
  } catch {
    // Systems without a language setting report "C", which is no valid locale.
  }
  return language === "en" ? "en-GB" : language;
}

let zone = "";

/**
 * Returns the system's time zone. Cached until the current task ends, since the query costs as much as creating a
 * format.
 */
function currentZone(): string {
  if (!zone) {
    zone = new Intl.DateTimeFormat().resolvedOptions().timeZone;
    setTimeout(() => (zone = ""));
  }
  return zone;
}

const formats = new Map<string, unknown>();

/**
 * Returns a cached format: creating one costs far more than using it, and lists need one for every line. The time zone
 * is part of the key, since a format keeps the one of its creation.
 */
function formatOf<Format>(Kind: new (language: string, options: object) => Format, options: object): Format {
  const key = currentLanguage() + currentZone() + Kind.name + JSON.stringify(options);
  let format = formats.get(key) as Format | undefined;
  if (!format) formats.set(key, (format = new Kind(localeOf(currentLanguage(), navigator.language), options)));
  return format;
}

export const formatNumber = (value: number, options: Intl.NumberFormatOptions = {}) =>
  formatOf(Intl.NumberFormat, options).format(value);

export function formatBytes(bytes: number): string {
  const units = ["byte", "kilobyte", "megabyte", "gigabyte", "terabyte"] as const;
  const power = bytes < 1 ? 0 : Math.min(units.length - 1, Math.floor(Math.log10(bytes) / 3));
  const maximumFractionDigits = power > 1 ? 1 : 0;
  return formatNumber(bytes / 1000 ** power, {
    style: "unit",
    unit: units[power],
    unitDisplay: power === 0 ? "long" : "short", // "7 bytes"; the short form has no plural
    maximumFractionDigits,
  });
}

const inUnit = (value: number, unit: "second" | "minute" | "hour") =>
  formatNumber(Math.round(value), { style: "unit", unit, unitDisplay: "short" });

/** Formats a duration as "12 sec", "5 min" or "2 hr 10 min". */
export function formatDuration(seconds: number): string {
  if (seconds < 59.5) return inUnit(Math.max(1, seconds), "second");
  const minutes = Math.round(seconds / 60);
  if (minutes < 60) return inUnit(minutes, "minute");
  return `${inUnit(Math.floor(minutes / 60), "hour")} ${inUnit(minutes % 60, "minute")}`;
}

const minute = createStore(0);
let ticking: ReturnType<typeof setInterval> | undefined;

function useClock<Part>(select: (minute: number) => Part) {
  ticking ??= setInterval(() => minute.set(Math.floor(Date.now() / 60_000)), 15_000);
  useStore(minute, select);
}

/** Renders a component again every minute. Needed with `formatAgo()` in windows that stay open. */
export const useMinuteTick = () => useClock((minute) => minute);

/** Renders a component again when the computer's time zone has changed. */
export const useTimeZone = () => useClock(currentZone);

/**
 * Shortens a name for use within a sentence. Cuts between code points and not between UTF-16 units, and after a word if
 * possible.
 */
export function truncate(name: string, maxLength = 60): string {
  const cut = [...name].slice(0, maxLength).join("");
  return cut === name ? name : `${cut.replace(/[\s,.:;-]*\s\S*$/, "")}…`;
}

/** Formats a list as "Mon, Tue and Fri". */
export const formatList = (items: readonly string[]) =>
  formatOf(Intl.ListFormat, { type: "conjunction" }).format(items);

/** Formats a date. Returns an empty text for an invalid one, so that a damaged record doesn't break the page. */
export const formatDate = (date: Date, options: Intl.DateTimeFormatOptions) =>
  Number.isNaN(date.getTime()) ? "" : formatOf(Intl.DateTimeFormat, options).format(date);
export const formatTime = (seconds: number) => formatDate(new Date(seconds * 1000), { timeStyle: "short" });
/** Formats a time of day such as "07:30" for the user's locale. */
export const formatClock = (time: string) => formatDate(new Date(`2026-01-01T${time}`), { timeStyle: "short" });

/** Returns the names of the weekdays, starting with Monday. */
export const weekdayNames = (weekday: "narrow" | "short" | "long"): string[] => {
  const format = formatOf(Intl.DateTimeFormat, { weekday, timeZone: "UTC" });
  return [5, 6, 7, 8, 9, 10, 11].map((day) => format.format(Date.UTC(2026, 0, day)));
};

/** Formats a date as "31 Jan", with the year if that is not the current one. */
const shortDate = (date: Date, now: Date) =>
  formatDate(date, {
    day: "numeric",
    month: "short",
    ...(date.getFullYear() === now.getFullYear() ? {} : { year: "numeric" }),
  });

const midnight = (day: Date) => new Date(day.getFullYear(), day.getMonth(), day.getDate()).getTime();
/** Returns the number of midnights from `now` to a date. */
const daysUntil = (date: Date, now: Date) => Math.round((midnight(date) - midnight(now)) / 86_400_000);

/** Formats a future time as "today 14:05", "tomorrow 07:00", "Friday 07:00" or with the date. */
export function formatFutureTime(date: Date, now = new Date()): string {
  const days = daysUntil(date, now);
  const time = formatDate(date, { timeStyle: "short" });
  if (days < 2) return `${formatOf(Intl.RelativeTimeFormat, { numeric: "auto" }).format(days, "day")} ${time}`;
  return `${days < 7 ? formatDate(date, { weekday: "long" }) : shortDate(date, now)} ${time}`;
}

/** Formats a time as "31 Jan 2026, 14:05". */
export const formatDateTime = (seconds: number) =>
  formatDate(new Date(seconds * 1000), { dateStyle: "medium", timeStyle: "short" });

/** Formats a past time as "now", "5 min ago", "yesterday" or the date. */
export function formatAgo(seconds: number, now = Date.now() / 1000): string {
  const past = Math.max(0, now - seconds);
  const relative = formatOf(Intl.RelativeTimeFormat, { numeric: "auto", style: "short" });
  if (past < 60) return relative.format(0, "second");
  if (past < 3600) return relative.format(-Math.floor(past / 60), "minute");
  if (past < 86_400) return relative.format(-Math.floor(past / 3600), "hour");
  const [date, today] = [new Date(seconds * 1000), new Date(now * 1000)];
  const days = daysUntil(date, today);
  return days > -7 ? relative.format(days, "day") : shortDate(date, today);
}

/** Formats a day such as 2026-11-20 as "today", "tomorrow", "Friday" within a week, or the date. */
export function formatDay(day: string, now = new Date()): string {
  const [year, month, date] = day.split("-").map(Number) as [number, number, number];
  const then = new Date(year, month - 1, date);
  const days = daysUntil(then, now);
  if (Math.abs(days) <= 1) return formatOf(Intl.RelativeTimeFormat, { numeric: "auto" }).format(days, "day");
  if (days > 1 && days < 7) return formatDate(then, { weekday: "long" });
  return shortDate(then, now);
}
