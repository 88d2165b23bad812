import { today } from "../../texts/days";
import zonesOfExchange from "../../../../src/calendar/zones.json";

/**
 * An event as its calendar stores it. `start` is the day, followed by the time in the event's zone unless it lasts all
 * day.
 */
export interface Event {
  title: string;
  start: string;
  timeZone: string | null;
  /** For whole days, the day after the last one. */
  end: string | null;
  place: string | null;
}

export interface Calendar {
  id: string;
  name: string;
  events: Event[];
  /** The calendar can't be read at the moment. */
  error?: true;
}

/** An event in the user's time zone. */
export interface LocalEvent {
  day: string;
  /** "09:30", or empty if the event lasts all day. */
  time: string;
  /** The last day, if the event lasts longer than a day. */
  until?: string;
  title: string;
  place: string | null;
  calendar?: string;
}

declare module "../../bridge/workspace" {
  interface WorkspaceActions {
    calendarAgenda: { payload: object; result: { calendars: Calendar[] } };
  }
}

declare module "../../bridge/commands" {
  interface Results {
    calendar_preview: Event[];
  }
}

/** Maximum number of events that are read from a calendar, the earliest first. */
export const maxEvents = 80;

/** Returns the clock time in the zone at that moment, encoded as if it were UTC. */
function clockTimeIn(zone: string, moment: number): number {
  const format = new Intl.DateTimeFormat("en-US", {
    timeZone: zone,
    hourCycle: "h23",
    year: "numeric",
    month: "numeric",
    day: "numeric",
    hour: "numeric",
    minute: "numeric",
  });
  const parts = Object.fromEntries(format.formatToParts(moment).map(({ type, value }) => [type, Number(value)]));
  return Date.UTC(parts.year!, parts.month! - 1, parts.day, parts.hour, parts.minute);
}

/** Converts names such as "Pacific Standard Time" and "/program.example/Europe/Prague" to those that browsers know. */
const toIanaZone = (zone: string) =>
  (zonesOfExchange as Record<string, string>)[zone] ?? zone.replace(/^\/.*\/(?=[^/]+\/[^/]+$)/, "");

/** Returns the moment at which clocks in the zone show this time, undefined if the zone is unknown. */
function fromClockTime(name: string, clock: number): Date | undefined {
  const zone = toIanaZone(name);
  try {
    const near = clock - (clockTimeIn(zone, clock) - clock);
    return new Date(clock - (clockTimeIn(zone, near) - near));
  } catch {
    return undefined;
  }
}

const two = (value: number) => String(value).padStart(2, "0");

const eventTimePattern = /^(\d{4}-\d\d-\d\d)(?: (\d\d:\d\d))?/;

/** Returns the last day of an event that begins at `day` and `time` here, if it lasts longer than a day. */
function lastDay({ start, end }: Event, { day, time }: Pick<LocalEvent, "day" | "time">): string | undefined {
  const [, endDay, endTime] = eventTimePattern.exec(end ?? "") ?? [];
  if (!endDay) return undefined;
  const [, startDay, startTime] = eventTimePattern.exec(start) ?? [];
  const length = Date.parse(`${endDay}T${endTime ?? "00:00"}Z`) - Date.parse(`${startDay}T${startTime ?? "00:00"}Z`);
  const aMinute = 60 * 1000;
  if (!(length > 24 * 60 * aMinute)) return undefined;
  const last = new Date(`${day}T${time || "00:00"}`);
  last.setMinutes(last.getMinutes() + length / aMinute - 1); // an end at midnight belongs to the day before
  return today(last);
}

/** Converts an event to the user's time zone. Events in unknown zones keep the time that their calendar states. */
export function toLocalEvent(event: Event, calendar?: string): LocalEvent {
  const { title, start, timeZone, place } = event;
  const [, day = "", time = ""] = eventTimePattern.exec(start) ?? [];
  const moment = time && timeZone ? fromClockTime(timeZone, Date.parse(`${day}T${time}Z`)) : undefined;
  const own = moment
    ? { day: today(moment), time: `${two(moment.getHours())}:${two(moment.getMinutes())}` }
    : { day, time };
  return { ...own, until: lastDay(event, own), title, place, calendar };
}

/** Keeps the last known events of calendars that can't be read at the moment. */
export const keepKnownEvents = (read: Calendar[], known: Calendar[] = []): Calendar[] =>
  read.map((one) => (one.error ? { ...one, events: known.find(({ id }) => id === one.id)?.events ?? [] } : one));

const compareStart = (left: LocalEvent, right: LocalEvent) =>
  left.day.localeCompare(right.day) || left.time.localeCompare(right.time);

/** Groups current and future events by day. Today is always included. */
export function groupByDay(calendars: Calendar[], now = new Date()): [day: string, events: LocalEvent[]][] {
  const first = today(now);
  const days = new Map<string, LocalEvent[]>([[first, []]]);
  const events = calendars.flatMap(({ name, events }) => events.map((event) => toLocalEvent(event, name)));
  const isOngoing = (event: LocalEvent) => event.day < first && event.until !== undefined && event.until >= first;
  for (const event of events.map((one) => (isOngoing(one) ? { ...one, day: first, time: "" } : one)).sort(compareStart))
    if (event.day >= first) days.set(event.day, [...(days.get(event.day) ?? []), event]);
  return [...days];
}
