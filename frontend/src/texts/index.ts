import { texts as words } from "languages";
import { createStore, useStore } from "../bridge/store";
import languages from "./languages.json";

export { languages };
export type Language = keyof typeof languages;

/** A text, or its forms by the number that it speaks of. */
type Translation = string | Partial<Record<Intl.LDMLPluralRule, string>>;
export type Table = Record<string, Translation>;

export interface Words {
  texts: Table;
  failures: Record<string, string>;
}

export const isLanguage = (code: string | undefined): code is Language =>
  code !== undefined && Object.hasOwn(languages, code);

/** The stored choice, else the first language of the system that Tavrel speaks. */
export function firstLanguage(readChoice: () => string | null, preferred: readonly string[]): Language {
  try {
    const choice = readChoice() ?? undefined;
    if (isLanguage(choice)) return choice;
  } catch {
    return "cs";
  }
  return preferred.map((tag) => tag.split("-")[0]?.toLowerCase()).find(isLanguage) ?? "en";
}

const none: Words = { texts: {}, failures: {} };
const current = createStore<{ language: Language } & Words>({ language: "en", ...none });

let wanted: Language = "en";

export async function setLanguage(language: Language): Promise<void> {
  wanted = language;
  const { texts, failures } = await words[language]().then(
    (module) => module.default,
    () => none,
  );
  // Another one may have been chosen while this one was on its way.
  if (wanted !== language) return;
  current.set({ language, texts, failures });
  document.documentElement.lang = language;
}

export const currentLanguage = () => current.get().language;
export const currentFailures = () => current.get().failures;
export const useLanguage = () => useStore(current, ({ language }) => language);

const fill = (text: string, values: readonly (string | number)[]) =>
  values.length === 0 ? text : text.replace(/\{(\d)\}/g, (_, index) => String(values[Number(index)] ?? ""));

function choose(english: string, czech: string, count = 0): string {
  const { language, texts } = current.get();
  if (language === "en") return english;
  if (language === "cs") return czech;
  const translation = texts[english];
  if (translation === undefined) return english;
  if (typeof translation === "string") return translation;
  return translation[new Intl.PluralRules(language).select(count)] ?? translation.other ?? english;
}

/** A text in the person's language. `{0}`, `{1}` … stand for the values. */
export const t = (english: string, czech: string, ...values: (string | number)[]): string =>
  fill(choose(english, czech), values);

/**
 * A text about a number of things, which `{0}` stands for. The plural English form is the key in the tables:
 * `counted(n, ["{0} chat", "{0} chats"], ["{0} chat", "{0} chaty", "{0} chatů"])`.
 */
export function counted(
  count: number,
  [one, many]: [string, string],
  [single, few, more]: [string, string, string],
): string {
  const { language } = current.get();
  const english = language === "en" && count === 1 ? one : many;
  const czech = count === 1 ? single : count >= 2 && count <= 4 ? few : more;
  return fill(choose(english, czech, count), [formatNumber(count)]);
}

/** The language with the region of the system: who reads English in Vienna still writes the day before the month. */
export function localeOf(language: string, system: string): string {
  try {
    const { region } = new Intl.Locale(system).maximize();
    const local = `${language}-${region}`;
    if (new Intl.DateTimeFormat(local).resolvedOptions().locale === local) return local;
  } catch {
    // A system without a language of its own calls it "C", which is no locale.
  }
  return language === "en" ? "en-GB" : language;
}

let zone = "";

/** Asking costs as much as making a format, and within one picture the answer is the same. */
function currentZone(): string {
  if (!zone) {
    zone = new Intl.DateTimeFormat().resolvedOptions().timeZone;
    setTimeout(() => (zone = ""));
  }
  return zone;
}

const formats = new Map<string, unknown>();

/** Making a format costs far more than using it, and lists need one for every line. It keeps the zone of that moment. */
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
    unitDisplay: power === 0 ? "long" : "short", // "7 bytes"; the short form knows no plural
    maximumFractionDigits,
  });
}

const inUnit = (value: number, unit: "second" | "minute" | "hour") =>
  formatNumber(Math.round(value), { style: "unit", unit, unitDisplay: "short" });

/** "12 sec", "5 min", "2 hr 10 min" */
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

/** Draws a component anew each minute. Whoever shows `formatAgo` in a window that stays open needs it. */
export const useMinute = () => useClock((minute) => minute);

/** Draws a component anew once the computer is in another time zone. */
export const useZone = () => useClock(currentZone);

/**
 * A name inside a sentence, which has to be read to its end. Cut between characters, for half an emoji is none; after
 * a word, if it can be.
 */
export function inShort(name: string, most = 60): string {
  const cut = [...name].slice(0, most).join("");
  return cut === name ? name : `${cut.replace(/[\s,.:;-]*\s\S*$/, "")}…`;
}

/** "Mon, Tue and Fri" */
export const formatList = (items: readonly string[]) =>
  formatOf(Intl.ListFormat, { type: "conjunction" }).format(items);

/** Nothing where a record lacks its time: one that is damaged must not take the page with it. */
export const formatDate = (date: Date, options: Intl.DateTimeFormatOptions) =>
  Number.isNaN(date.getTime()) ? "" : formatOf(Intl.DateTimeFormat, options).format(date);
export const formatTime = (seconds: number) => formatDate(new Date(seconds * 1000), { timeStyle: "short" });
/** The time of any day, such as "07:30", on the person's clock. */
export const formatClock = (time: string) => formatDate(new Date(`2026-01-01T${time}`), { timeStyle: "short" });

/** The days of the week from Monday on. */
export const formatDays = (weekday: "narrow" | "short" | "long"): string[] => {
  const format = formatOf(Intl.DateTimeFormat, { weekday, timeZone: "UTC" });
  return [5, 6, 7, 8, 9, 10, 11].map((day) => format.format(Date.UTC(2026, 0, day)));
};

/** "31 Jan", with the year where it is another one. */
const shortDate = (date: Date, now: Date) =>
  formatDate(date, {
    day: "numeric",
    month: "short",
    ...(date.getFullYear() === now.getFullYear() ? {} : { year: "numeric" }),
  });

const midnight = (day: Date) => new Date(day.getFullYear(), day.getMonth(), day.getDate()).getTime();
/** How many midnights lie between. */
const daysUntil = (date: Date, now: Date) => Math.round((midnight(date) - midnight(now)) / 86_400_000);

/** "today 14:05", "tomorrow 07:00", "Fri 07:00", else the date: for what is still to come. */
export function formatComing(date: Date, now = new Date()): string {
  const days = daysUntil(date, now);
  const time = formatDate(date, { timeStyle: "short" });
  if (days < 2) return `${formatOf(Intl.RelativeTimeFormat, { numeric: "auto" }).format(days, "day")} ${time}`;
  return `${days < 7 ? formatDate(date, { weekday: "long" }) : shortDate(date, now)} ${time}`;
}

/** "31 Jan 2026, 14:05" */
export const formatMoment = (seconds: number) =>
  formatDate(new Date(seconds * 1000), { dateStyle: "medium", timeStyle: "short" });

/** "now", "5 min ago", "yesterday", else the date. */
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

/** "today", "tomorrow", "Friday" within a week, else the date. Takes a day such as 2026-11-20. */
export function formatDay(day: string, now = new Date()): string {
  const [year, month, date] = day.split("-").map(Number) as [number, number, number];
  const then = new Date(year, month - 1, date);
  const days = daysUntil(then, now);
  if (Math.abs(days) <= 1) return formatOf(Intl.RelativeTimeFormat, { numeric: "auto" }).format(days, "day");
  if (days > 1 && days < 7) return formatDate(then, { weekday: "long" });
  return shortDate(then, now);
}
