import { expect, test } from "vitest";
import type { Channel } from "../../bridge/channels";
import type { Post } from "../../bridge/posts";
import { type Slot, emptyPlaces, timeOf } from "./week";

const friday = new Date(2027, 0, 1, 10, 0);
const at = (day: number, hour: number) => new Date(2027, 0, day, hour);
const seconds = (date: Date) => date.getTime() / 1000;

test("a post goes out at its time, when its channel begins to send, and when that has room", () => {
  const channel = { id: "shop", dailyLimit: 2 } as Channel;
  const late = { ...channel, sendTime: "18:30" };
  const post = (at: Date, more: Partial<Post> = {}) =>
    ({ id: `${at}`, channelId: "shop", at: seconds(at), status: "approved", ...more }) as Post;
  const sent = (at: Date) => post(at, { status: "sent", sentAt: seconds(at) });
  const times = [
    timeOf(post(at(3, 9)), channel, friday, []),
    timeOf(post(at(3, 9)), late, friday, []),
    timeOf(post(at(3, 9), { exact: true }), late, friday, []),
    timeOf(post(at(3, 21)), late, friday, []),
    timeOf(post(new Date(0)), channel, friday, [sent(at(1, 7))]),
    timeOf(post(new Date(0)), channel, friday, [sent(at(1, 7)), sent(at(1, 8))]),
    timeOf(post(at(1, 12)), channel, friday, [sent(at(1, 7)), sent(at(1, 8)), post(at(1, 11)), post(at(1, 13))]),
  ];
  const evening = new Date(2027, 0, 3, 18, 30);
  expect(times).toEqual([at(3, 9), evening, at(3, 9), at(3, 21), friday, at(2, 7), at(2, 8)]);
});

test("a post fills the closest place of its network on its day", () => {
  const plan: Slot[] = [
    { day: "Friday", time: "09:00", network: "instagram" },
    { day: "Friday", time: "18:00", network: "instagram" },
    { day: "Wednesday", time: "12:00", network: "instagram" },
    { day: "Wednesday", time: "12:30", network: "facebook" },
    { day: "Wednesday", time: "19:00" },
  ];
  const left = (...planned: [Date, string][]) =>
    emptyPlaces(
      plan,
      planned.map(([time, platform]) => ({ time, platform })),
      friday,
    ).map(({ at }) => `${at.getDate()}. ${at.getHours()}:${at.getMinutes()}`);
  expect(left()).toEqual(["1. 18:0", "6. 12:0", "6. 12:30", "6. 19:0"]);
  expect(left([at(6, 13), "facebook"], [at(6, 20), "facebook"], [at(6, 8), "discord"])).toEqual(["1. 18:0", "6. 12:0"]);
  expect(left([at(1, 9), "instagram"])).toContain("1. 18:0");
});
