import type { Channel } from "../../bridge/channels";
import { type Post, type SimilarPost, knownPosts } from "../../bridge/posts";
import { estimatePublishTime } from "../../components/publishTime";

export const publishTimeOf = (post: Post | SimilarPost, channel?: Channel) =>
  estimatePublishTime(knownPosts(), post, channel);

/** Returns the next seven days at midnight, beginning with today. */
export const nextDays = (now = new Date()) =>
  Array.from({ length: 7 }, (_, days) => new Date(now.getFullYear(), now.getMonth(), now.getDate() + days));

export const isSameDay = (one: Date, other: Date) => one.toDateString() === other.toDateString();

/** A slot of the weekly plan that an agent has made, in local time. */
export interface Slot {
  /** In English, such as "Tuesday". */
  day: string;
  time: string;
  type?: string;
  network?: string;
  note?: string;
}
export type EmptySlot = Slot & { at: Date };

const weekdays = ["Sunday", "Monday", "Tuesday", "Wednesday", "Thursday", "Friday", "Saturday"];

function slotTime({ day, time }: Slot, now: Date): Date | undefined {
  const midnight = nextDays(now).find((date) => weekdays[date.getDay()] === day);
  const [hours, minutes] = time.split(":").map(Number);
  midnight?.setHours(hours ?? 0, minutes ?? 0);
  return midnight;
}

/** Returns the coming slots without a post. A post fills the closest slot of its network on the same day. */
export function findEmptySlots(
  slots: readonly Slot[],
  planned: readonly { time: Date; platform: string }[],
  now = new Date(),
): EmptySlot[] {
  let candidates = slots
    .flatMap((slot) => {
      const at = slotTime(slot, now);
      return at ? [{ ...slot, at }] : [];
    })
    .sort((left, right) => left.at.getTime() - right.at.getTime());
  for (const { time, platform } of planned) {
    const distance = ({ at }: EmptySlot) => Math.abs(at.getTime() - time.getTime());
    const filled = candidates
      .filter(({ at, network }) => isSameDay(at, time) && (!network || network === platform))
      .sort((left, right) => distance(left) - distance(right))[0];
    candidates = candidates.filter((slot) => slot !== filled);
  }
  return candidates.filter(({ at }) => at > now);
}
