import type { Channel } from "../../bridge/channels";
import { type Post, type Similar, knownPosts } from "../../bridge/posts";
import { timeAmong } from "../../parts/sending";

export const timeOf = (post: Post | Similar, channel?: Channel) => timeAmong(knownPosts(), post, channel);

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
export type EmptyPlace = Slot & { at: Date };

const weekdays = ["Sunday", "Monday", "Tuesday", "Wednesday", "Thursday", "Friday", "Saturday"];

function momentOf({ day, time }: Slot, now: Date): Date | undefined {
  const midnight = nextDays(now).find((date) => weekdays[date.getDay()] === day);
  const [hours, minutes] = time.split(":").map(Number);
  midnight?.setHours(hours ?? 0, minutes ?? 0);
  return midnight;
}

/** Returns the coming slots without a post. A post fills the closest slot of its network on the same day. */
export function emptyPlaces(
  slots: readonly Slot[],
  planned: readonly { time: Date; platform: string }[],
  now = new Date(),
): EmptyPlace[] {
  let places = slots
    .flatMap((slot) => {
      const at = momentOf(slot, now);
      return at ? [{ ...slot, at }] : [];
    })
    .sort((left, right) => left.at.getTime() - right.at.getTime());
  for (const { time, platform } of planned) {
    const distance = ({ at }: EmptyPlace) => Math.abs(at.getTime() - time.getTime());
    const filled = places
      .filter(({ at, network }) => isSameDay(at, time) && (!network || network === platform))
      .sort((left, right) => distance(left) - distance(right))[0];
    places = places.filter((place) => place !== filled);
  }
  return places.filter(({ at }) => at > now);
}
