import type { Channel } from "../../bridge/channels";
import { type Post, knownPosts } from "../../bridge/posts";

const day = 86_400_000;

/** Some channels send nothing before a certain time of day. */
function openingTime(at: number, exact: boolean | undefined, { sendTime }: Channel): number {
  const [hours, minutes] = sendTime?.split(":").map(Number) ?? [];
  if (exact || hours === undefined || minutes === undefined) return at;
  return Math.max(at, new Date(at).setHours(hours, minutes, 0, 0));
}

const inOrder = (left: Post, right: Post) => left.at - right.at || left.id.localeCompare(right.id);

/**
 * When a post goes out if the person says yes now. Its channel takes only so many in 24 hours: what went out and what
 * was approved for earlier comes first.
 */
export function timeOf(post: Post, channel?: Channel, now = new Date(), all = knownPosts()): Date {
  const earliest = Math.max(post.at * 1000, now.getTime());
  if (!channel) return new Date(earliest);
  const others = all.filter(({ id, channelId }) => id !== post.id && channelId === channel.id);
  const out = others
    .flatMap(({ status, sentAt = 0 }) => (status === "sent" ? [sentAt * 1000] : []))
    .sort((left, right) => left - right);
  const before = others.filter((one) => one.status === "approved" && inOrder(one, post) < 0).sort(inOrder);
  for (const { at, exact } of [...before, post]) {
    const time = Math.max(at * 1000, now.getTime());
    const full = out.at(-channel.dailyLimit);
    out.push(openingTime(full === undefined ? time : Math.max(time, full + day), exact, channel));
  }
  return new Date(out.at(-1)!);
}

/** From today's midnight on. */
export const nextDays = (now = new Date()) =>
  Array.from({ length: 7 }, (_, days) => new Date(now.getFullYear(), now.getMonth(), now.getDate() + days));

export const isSameDay = (one: Date, other: Date) => one.toDateString() === other.toDateString();

/** A place of the weekly plan that an agent has made, on the person's clock. */
export interface Slot {
  /** "Tuesday" */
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

/**
 * The places of the coming week for which nobody has written anything yet. A post fills one place of its network on its
 * day, the one that is closest.
 */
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
