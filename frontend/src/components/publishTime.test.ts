import { expect, test } from "vitest";
import type { Channel } from "../bridge/channels";
import type { Post } from "../bridge/posts";
import { estimatePublishTime } from "./publishTime";

const friday = new Date(2027, 0, 1, 10, 0);
const at = (day: number, hour: number) => new Date(2027, 0, day, hour);
const seconds = (date: Date) => date.getTime() / 1000;

test("a post is published at its own time, after the channel's start time and within its daily limit", () => {
  const channel = { id: "shop", dailyLimit: 2 } as Channel;
  const late = { ...channel, sendTime: "18:30" };
  const post = (at: Date, more: Partial<Post> = {}) =>
    ({ id: `${at}`, channelId: "shop", at: seconds(at), status: "approved", ...more }) as Post;
  const sent = (at: Date) => post(at, { status: "sent", sentAt: seconds(at) });
  const times = [
    estimatePublishTime([], post(at(3, 9)), channel, friday),
    estimatePublishTime([], post(at(3, 9)), late, friday),
    estimatePublishTime([], post(at(3, 9), { exact: true }), late, friday),
    estimatePublishTime([], post(at(3, 21)), late, friday),
    estimatePublishTime([sent(at(1, 7))], post(new Date(0)), channel, friday),
    estimatePublishTime([sent(at(1, 7)), sent(at(1, 8))], post(new Date(0)), channel, friday),
    estimatePublishTime(
      [sent(at(1, 7)), sent(at(1, 8)), post(at(1, 11)), post(at(1, 13))],
      post(at(1, 12)),
      channel,
      friday,
    ),
    estimatePublishTime([post(at(3, 9)), post(at(3, 10))], post(at(3, 12), { exact: true }), late, friday),
    estimatePublishTime([sent(at(1, 8)), sent(at(40, 9))], post(new Date(0)), channel, friday), // by a clock that was ahead
    estimatePublishTime([post(at(1, 8), { at: undefined })], post(at(3, 9)), channel, friday), // a damaged one
  ];
  const evening = new Date(2027, 0, 3, 18, 30);
  expect(times).toEqual([
    at(3, 9),
    evening,
    at(3, 9),
    at(3, 21),
    friday,
    at(2, 7),
    at(2, 8),
    at(3, 12),
    friday,
    at(3, 9),
  ]);
});
