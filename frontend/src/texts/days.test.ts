import { describe, expect, it } from "vitest";
import { readDay, readTask } from "./days";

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

  it("takes a day at the end of a task, and nothing else", () => {
    expect(readTask("Pay the rent /fri", now)).toEqual({ title: "Pay the rent", due: "2026-11-20" });
    expect(readTask("Look at a/b", now)).toEqual({ title: "Look at a/b" });
    expect(readTask("Read /etc/hosts", now)).toEqual({ title: "Read /etc/hosts" });
    expect(readTask(" /fri ", now)).toEqual({ title: "/fri" });
  });
});
