import { currentLanguage, localeOf } from "../../texts";

const format = (date: Date, options: Intl.DateTimeFormatOptions) =>
  new Intl.DateTimeFormat(localeOf(currentLanguage(), navigator.language), { timeZone: "UTC", ...options }).format(
    date,
  );

/** Returns "8 Jan" for "2026-01-08". */
export const formatDay = (day: string) => format(new Date(`${day}T00:00:00Z`), { day: "numeric", month: "short" });

/** Returns the name of a weekday. 0 is Monday, as 5 January 1970 was. */
export const formatWeekday = (index: number, weekday: "short" | "long") =>
  format(new Date(Date.UTC(1970, 0, 5 + index)), { weekday });

export const formatHour = (hour: number) => format(new Date(Date.UTC(1970, 0, 5, hour)), { hour: "numeric" });
