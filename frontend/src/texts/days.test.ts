import { describe, expect, it } from "vitest";
import { readDay, readTask, readTime } from "./days";

// A Wednesday
const now = new Date(2026, 10, 18, 15);

describe("days", () => {
  it.each([
    ["2026-11-20", "2026-11-20"],
    ["2026-02-30", undefined],
    ["20.11.", "2026-11-20"],
    ["1. 2.", "2027-02-01"],
    ["5. 3. 2028", "2028-03-05"],
    ["today", "2026-11-18"],
    ["Tom", "2026-11-19"],
    ["fri", "2026-11-20"],
    ["wed", "2026-11-25"],
    ["x", undefined],
    ["someday", undefined],
  ])("reads %s", (text, day) => expect(readDay(text, now)).toBe(day));

  it.each([
    ["0730", "07:30"],
    ["1830", "18:30"],
    ["7:30", "07:30"],
    ["7", "07:00"],
    ["18", "18:00"],
    ["7.30 pm", "19:30"],
    ["5:00\u202fp.\u00a0m.", "17:00"],
    ["12 am", "00:00"],
    ["7 h 30", "07:30"],
    ["19 Uhr", "19:00"],
    ["19 Uhr 30", "19:30"],
    ["19.30 hod.", "19:30"],
    ["19u30", "19:30"],
    ["19.30 uur", "19:30"],
    ["19 heures", "19:00"],
    ["19 horas", "19:00"],
    ["ore 19", "19:00"],
    ["godz. 19:30", "19:30"],
    ["halb 8", undefined],
    ["24:00", undefined],
    ["2460", undefined],
    ["7:3", undefined],
    ["", undefined],
  ])("reads the time %s", (text, time) => expect(readTime(text)).toBe(time));

  it("reads a due date only at the end of a task", () => {
    expect(readTask("Pay the rent /fri", now)).toEqual({ title: "Pay the rent", due: "2026-11-20" });
    expect(readTask("Look at a/b", now)).toEqual({ title: "Look at a/b" });
    expect(readTask("Read /etc/hosts", now)).toEqual({ title: "Read /etc/hosts" });
    expect(readTask(" /fri ", now)).toEqual({ title: "/fri" });
  });
});
