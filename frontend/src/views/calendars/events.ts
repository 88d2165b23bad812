import { today } from "../../texts/days";
import zonesOfExchange from "./zones.json";

/** An event as its calendar has it. `start` names the day and, unless it lasts all day, the time there. */
export interface Event {
  title: string;
  start: string;
  timeZone: string | null;
  /** Of days, the first one after it. */
  end: string | null;
  place: string | null;
}

export interface Calendar {
  id: string;
  name: string;
  events: Event[];
  /** It can't be read at the moment. */
  error?: true;
}

/** An event in the person's own time. */
export interface Shown {
  day: string;
  /** "09:30"; all day without one. */
  time: string;
  /** The last day of several whole ones. */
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

/** So many events of one calendar are read, the first ones. */
export const mostEvents = 80;

/** What a clock in that zone shows at a moment, as if it were UTC. */
function clockIn(zone: string, moment: number): number {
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

/** "Pacific Standard Time" and "/program.example/Europe/Prague" as browsers know them. */
const usualName = (zone: string) =>
  (zonesOfExchange as Record<string, string>)[zone] ?? zone.replace(/^\/.*\/(?=[^/]+\/[^/]+$)/, "");

/** When it is as late as that in a zone; nothing when nobody knows the zone. */
function momentIn(name: string, clock: number): Date | undefined {
  const zone = usualName(name);
  try {
    const near = clock - (clockIn(zone, clock) - clock);
    return new Date(clock - (clockIn(zone, near) - near));
  } catch {
    return undefined;
  }
}

const two = (value: number) => String(value).padStart(2, "0");

function lastDay({ end }: Event, day: string): string | undefined {
  if (!end || end.length !== 10) return undefined;
  const [year, month, date] = end.split("-").map(Number) as [number, number, number];
  const last = today(new Date(year, month - 1, date - 1));
  return last > day ? last : undefined;
}

/** Events of unknown zones keep the time that their calendar names. */
export function inOwnTime(event: Event, calendar?: string): Shown {
  const { title, start, timeZone, place } = event;
  const [, day = "", time = ""] = /^(\d{4}-\d\d-\d\d)(?: (\d\d:\d\d))?/.exec(start) ?? [];
  const moment = time && timeZone ? momentIn(timeZone, Date.parse(`${day}T${time}Z`)) : undefined;
  const own = moment
    ? { day: today(moment), time: `${two(moment.getHours())}:${two(moment.getMinutes())}` }
    : { day, time, until: time ? undefined : lastDay(event, day) };
  return { ...own, title, place, calendar };
}

/** A calendar that can't be read at the moment keeps what it had. */
export const withKnown = (read: Calendar[], known: Calendar[] = []): Calendar[] =>
  read.map((one) => (one.error ? { ...one, events: known.find(({ id }) => id === one.id)?.events ?? [] } : one));

const inOrder = (left: Shown, right: Shown) => left.day.localeCompare(right.day) || left.time.localeCompare(right.time);

/** What is still to come, day by day; today is always there. */
export function byDay(calendars: Calendar[], now = new Date()): [day: string, events: Shown[]][] {
  const first = today(now);
  const days = new Map<string, Shown[]>([[first, []]]);
  const events = calendars.flatMap(({ name, events }) => events.map((event) => inOwnTime(event, name)));
  for (const event of events.sort(inOrder))
    if (event.day >= first) days.set(event.day, [...(days.get(event.day) ?? []), event]);
  return [...days];
}
