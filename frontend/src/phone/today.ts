import { channelBlocker, estimatePublishTime } from "../components/publishTime";
import { formatClock, t } from "../texts";
import { intervalInWords } from "../texts/intervals";
import { explain } from "../texts/problems";
import { type Home, type PlannedPost, type Schedule, agentOf, channelOf } from "./api/home";

export interface TodayEvent {
  id: string;
  at?: Date;
  title: string;
  detail?: string;
}

/** Returns today's date with a time such as "07:30". Undefined if there is none, as for some watched pages. */
function timeToday(time: string): Date | undefined {
  const [hours, minutes] = time.split(":").map(Number);
  return minutes === undefined ? undefined : new Date(new Date().setHours(hours!, minutes, 0, 0));
}

const isToday = (time: Date) => time.toDateString() === new Date().toDateString();

/** Returns a text such as "Every 30 minutes until 23:00". */
function describeInterval({ everyMinutes, until }: Schedule): string {
  const words = t("{0} until {1}", "{0} do {1}", intervalInWords(everyMinutes ?? 60), formatClock(until ?? ""));
  return words.charAt(0).toUpperCase() + words.slice(1);
}

function eventsOf(schedule: Schedule, agent: string | undefined): TodayEvent[] {
  const { id, name, times, watch, until } = schedule;
  if (!watch) return times.map((time) => ({ id: id + time, at: timeToday(time), title: name, detail: agent }));
  const end = timeToday(until ?? "");
  if (end && end <= new Date()) return [];
  return [{ id, title: name, detail: [describeInterval(schedule), agent].filter(Boolean).join(" · ") }];
}

type DuePost = Pick<PlannedPost, "id" | "at" | "exact"> & { channelId: string | null };

/** Returns when a post is published if the user approves it now. */
export const publishTimeOf = (home: Home, post: DuePost) =>
  estimatePublishTime([...home.promotion.scheduled, ...home.promotion.done], post, channelOf(home, post.channelId));

/** Returns why a post can't be published, undefined if it can. */
export function blockerOf(home: Home, { channelId }: Pick<DuePost, "channelId">): string | undefined {
  const channel = channelOf(home, channelId);
  return channel?.byHand
    ? t("You send this one yourself, at the computer.", "Tenhle odešlete sami na počítači.")
    : channelBlocker(channel);
}

/** Returns what starts or is published automatically today. */
export function scheduledToday(home: Home): TodayEvent[] {
  const starts = home.today.schedules
    .filter(({ paused }) => !paused)
    .flatMap((schedule) => eventsOf(schedule, agentOf(home, schedule.agentId)?.name));
  const posts = home.promotion.scheduled
    .filter((post) => !blockerOf(home, post))
    .map((post) => ({
      id: post.id,
      at: publishTimeOf(home, post),
      title: post.text,
      detail: post.channel ?? undefined,
    }))
    .filter(({ at }) => isToday(at));
  return [...starts, ...posts].sort((left, right) => Number(left.at ?? 0) - Number(right.at ?? 0));
}

export const failedToday = (home: Home): TodayEvent[] =>
  home.promotion.done
    .filter(({ status, sentAt, at }) => status === "failed" && isToday(new Date((sentAt ?? at) * 1000)))
    .map((post) => ({
      id: post.id,
      at: new Date(post.at * 1000),
      title: post.text,
      detail: [post.channel, post.error && explain(post.error), blockerOf(home, post)].filter(Boolean).join(" · "),
    }));
