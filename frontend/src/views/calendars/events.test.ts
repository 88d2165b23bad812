import { expect, test } from "vitest";
import { today } from "../../texts/days";
import { type Event, groupByDay, toLocalEvent, keepKnownEvents } from "./events";

const event = (start: string, timeZone: string | null = null): Event => ({
  title: start,
  start,
  timeZone,
  end: null,
  place: null,
});
const shown = ({ day, time }: { day: string; time: string }) => `${day} ${time}`.trim();

test("events are converted to the user's time zone", () => {
  const here = (moment: string) => {
    const date = new Date(moment);
    return `${today(date)} ${date.toTimeString().slice(0, 5)}`;
  };
  const own = (start: string, zone: string) => shown(toLocalEvent(event(start, zone)));
  expect(own("2026-12-08 23:30 UTC", "UTC")).toBe(here("2026-12-08T23:30Z"));
  expect(own("2026-12-08 09:00 (Europe/Prague)", "Europe/Prague")).toBe(here("2026-12-08T08:00Z"));
  expect(own("2026-12-08 09:00 (Pacific Standard Time)", "Pacific Standard Time")).toBe(here("2026-12-08T17:00Z"));
  const prefixed = "/program.example/20210210_1/Europe/Prague";
  expect(own(`2026-07-08 09:00 (${prefixed})`, prefixed)).toBe(here("2026-07-08T07:00Z"));
  // In New York, the clocks change at 07:00 UTC.
  expect(own("2027-03-14 01:30 (America/New_York)", "America/New_York")).toBe(here("2027-03-14T06:30Z"));
  expect(own("2027-03-14 03:30 (America/New_York)", "America/New_York")).toBe(here("2027-03-14T07:30Z"));
});

test("all-day events and events in unknown time zones keep their times", () => {
  expect(shown(toLocalEvent(event("2026-12-08")))).toBe("2026-12-08");
  expect(shown(toLocalEvent(event("2026-12-08 10:45")))).toBe("2026-12-08 10:45");
  const holiday = { ...event("2026-12-30"), end: "2027-01-02" };
  expect(toLocalEvent(holiday).until).toBe("2027-01-01");
  expect(toLocalEvent({ ...holiday, end: "2026-12-31" }).until).toBeUndefined();
  const fair = { ...event("2026-12-30 10:00"), end: "2027-01-01 16:00" };
  expect(toLocalEvent(fair).until).toBe("2027-01-01");
  expect(toLocalEvent({ ...fair, end: "2027-01-01 08:00" }).until).toBe("2027-01-01");
  expect(toLocalEvent({ ...fair, end: "2027-01-01 00:00" }).until).toBe("2026-12-31");
  expect(toLocalEvent({ ...fair, end: "2026-12-31 02:00" }).until).toBeUndefined();
  const zone = "Customized Time Zone";
  expect(shown(toLocalEvent(event(`2026-12-08 10:45 (${zone})`, zone)))).toBe("2026-12-08 10:45");
});

test("events are grouped by day from today on, with all-day events first", () => {
  const at = (hour: number) => {
    const moment = new Date(2026, 11, 9, hour).toISOString();
    return event(`${moment.slice(0, 10)} ${moment.slice(11, 16)} UTC`, "UTC");
  };
  const [sooner, later] = [at(10), at(11)];
  const calendars = [
    { id: "1", name: "Work", events: [event("2026-12-07 09:00"), later] },
    { id: "2", name: "Family", events: [sooner, event("2026-12-09")] },
    { id: "3", name: "Away", events: [{ ...event("2026-12-04"), end: "2026-12-09" }] },
  ];
  const days = groupByDay(calendars, new Date(2026, 11, 8, 7));
  expect(days.map(([day, events]) => [day, events.map(({ title, calendar }) => `${title} ${calendar}`)])).toEqual([
    ["2026-12-08", ["2026-12-04 Away"]],
    ["2026-12-09", ["2026-12-09 Family", `${sooner.title} Family`, `${later.title} Work`]],
  ]);
});

test("a calendar that can't be read keeps its last known events", () => {
  const work = { id: "1", name: "Work", events: [event("2026-12-09")] };
  const silent = { ...work, events: [], error: true as const };
  expect(keepKnownEvents([silent], [work])).toEqual([{ ...work, error: true }]);
  expect(keepKnownEvents([silent])).toEqual([silent]);
  expect(keepKnownEvents([{ ...work, events: [] }], [work])[0]!.events).toEqual([]);
});
