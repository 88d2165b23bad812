import { today } from "../../texts/days";
import zonesOfExchange from "../../../../src/calendar/zones.json";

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

const written = /^(\d{4}-\d\d-\d\d)(?: (\d\d:\d\d))?/;

/** Of what lasts longer than a day, and begins at `day` and `time` here. */
function lastDay({ start, end }: Event, { day, time }: Pick<Shown, "day" | "time">): string | undefined {
  const [, endDay, endTime] = written.exec(end ?? "") ?? [];
  if (!endDay) return undefined;
  const [, startDay, startTime] = written.exec(start) ?? [];
  const length = Date.parse(`${endDay}T${endTime ?? "00:00"}Z`) - Date.parse(`${startDay}T${startTime ?? "00:00"}Z`);
  const aMinute = 60 * 1000;
  if (!(length > 24 * 60 * aMinute)) return undefined;
  const last = new Date(`${day}T${time || "00:00"}`);
  last.setMinutes(last.getMinutes() + length / aMinute - 1); // an end at midnight belongs to the day before
  return today(last);
}

/** Events of unknown zones keep the time that their calendar names. */
export function inOwnTime(event: Event, calendar?: string): Shown {
  const { title, start, timeZone, place } = event;
  const [, day = "", time = ""] = written.exec(start) ?? [];
  const moment = time && timeZone ? momentIn(timeZone, Date.parse(`${day}T${time}Z`)) : undefined;
  const own = moment
    ? { day: today(moment), time: `${two(moment.getHours())}:${two(moment.getMinutes())}` }
    : { day, time };
  return { ...own, until: lastDay(event, own), title, place, calendar };
}

/** A calendar that can't be read at the moment keeps what it had. */
export const withKnown = (read: Calendar[], known: Calendar[] = []): Calendar[] =>
  read.map((one) => (one.error ? { ...one, events: known.find(({ id }) => id === one.id)?.events ?? [] } : one));

const inOrder = (left: Shown, right: Shown) => left.day.localeCompare(right.day) || left.time.localeCompare(right.time);

/** What is under way and still to come, day by day; today is always there. */
export function byDay(calendars: Calendar[], now = new Date()): [day: string, events: Shown[]][] {
  const first = today(now);
  const days = new Map<string, Shown[]>([[first, []]]);
  const events = calendars.flatMap(({ name, events }) => events.map((event) => inOwnTime(event, name)));
  const underWay = (event: Shown) => event.day < first && event.until !== undefined && event.until >= first;
  for (const event of events.map((one) => (underWay(one) ? { ...one, day: first, time: "" } : one)).sort(inOrder))
    if (event.day >= first) days.set(event.day, [...(days.get(event.day) ?? []), event]);
  return [...days];
}
