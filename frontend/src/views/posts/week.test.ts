import { expect, test } from "vitest";
import { type Slot, findEmptySlots } from "./week";

const friday = new Date(2027, 0, 1, 10, 0);
const at = (day: number, hour: number) => new Date(2027, 0, day, hour);

test("a post fills the closest slot of its network on the same day", () => {
  const plan: Slot[] = [
    { day: "Friday", time: "09:00", network: "instagram" },
    { day: "Friday", time: "18:00", network: "instagram" },
    { day: "Wednesday", time: "12:00", network: "instagram" },
    { day: "Wednesday", time: "12:30", network: "facebook" },
    { day: "Wednesday", time: "19:00" },
  ];
  const left = (...planned: [Date, string][]) =>
    findEmptySlots(
      plan,
      planned.map(([time, platform]) => ({ time, platform })),
      friday,
    ).map(({ at }) => `${at.getDate()}. ${at.getHours()}:${at.getMinutes()}`);
  expect(left()).toEqual(["1. 18:0", "6. 12:0", "6. 12:30", "6. 19:0"]);
  expect(left([at(6, 13), "facebook"], [at(6, 20), "facebook"], [at(6, 8), "discord"])).toEqual(["1. 18:0", "6. 12:0"]);
  expect(left([at(1, 9), "instagram"])).toContain("1. 18:0");
});
