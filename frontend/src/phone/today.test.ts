// @vitest-environment happy-dom
import { afterEach, expect, test, vi } from "vitest";
import { formatClock } from "../texts";
import type { Home } from "./api/home";
import { scheduledToday, failedToday } from "./today";

afterEach(() => vi.useRealTimers());

const at = (hours: number, day = 8) => new Date(2027, 2, day, hours).getTime() / 1000;
const home = {
  agents: [{ id: "ann", name: "Ann" }],
  today: {
    schedules: [
      { id: "news", agentId: "ann", name: "News", times: ["07:00", "15:00"], paused: false, watch: false },
      { id: "prices", agentId: null, name: "Prices", times: ["08:00"], watch: true, everyMinutes: 30, until: "23:00" },
      { id: "morning", agentId: null, name: "Mails", times: ["06:00"], watch: true, everyMinutes: 60, until: "09:00" },
      { id: "off", agentId: "ann", name: "Off", times: ["09:00"], paused: true },
    ],
  },
  promotion: {
    channels: [
      { id: "shop", enabled: true, dailyLimit: 10, sendTime: "18:30" },
      { id: "resting", enabled: false, dailyLimit: 10 },
      { id: "forum", enabled: true, dailyLimit: 10, byHand: true },
      { id: "page", enabled: true, dailyLimit: 10, signedOut: true },
    ],
    scheduled: [
      { id: "roses", text: "Roses", channel: "Shop", channelId: "shop", at: at(12), exact: true },
      { id: "seeds", text: "Seeds", channel: "Shop", channelId: "shop", at: at(9, 7) },
      { id: "grass", text: "Grass", channel: "Resting", channelId: "resting", at: at(12) },
      { id: "trees", text: "Trees", channel: "Forum", channelId: "forum", at: at(12) },
    ],
    done: [
      { id: "a", status: "failed", text: "Tulips", channel: "Shop", channelId: "shop", at: at(9), error: "Sold out" },
      { id: "d", status: "failed", text: "Ferns", channel: "Page", channelId: "page", at: at(9), error: "HTTP 400" },
      { id: "b", status: "failed", text: "Old", channel: "Shop", at: at(9, 7), error: null },
      { id: "c", status: "sent", text: "Sent", channel: "Shop", at: at(9), error: null },
    ],
  },
} as unknown as Home;

test("the phone lists today's schedules, repeated checks, planned posts and failed posts", () => {
  vi.useFakeTimers({ now: at(10) * 1000 });
  expect(scheduledToday(home).map(({ at, title, detail }) => [at?.getHours(), title, detail])).toEqual([
    [undefined, "Prices", `Every 30 minutes until ${formatClock("23:00")}`],
    [7, "News", "Ann"],
    [12, "Roses", "Shop"],
    [15, "News", "Ann"],
    [18, "Seeds", "Shop"],
  ]);
  expect(failedToday(home).map(({ title, detail }) => [title, detail])).toEqual([
    ["Tulips", "Shop · Sold out"],
    ["Ferns", "Page · HTTP 400 · It has to wait until you sign in again."],
  ]);
});
