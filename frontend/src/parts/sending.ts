import type { Channel } from "../bridge/channels";
import type { Post } from "../bridge/posts";
import { t } from "../texts";

type Planned = Pick<Post, "id" | "at"> & { exact?: Post["exact"] | null };
type Others = Planned & Pick<Post, "channelId" | "status"> & { sentAt?: number | null };
type Sending = Pick<Channel, "id" | "dailyLimit"> & { sendTime?: string | null };

const day = 86_400_000;

/** Some channels send nothing before a certain time of day. */
function openingTime(at: number, exact: Planned["exact"], { sendTime }: Sending): number {
  const [hours, minutes] = sendTime?.split(":").map(Number) ?? [];
  if (exact || hours === undefined || minutes === undefined) return at;
  return Math.max(at, new Date(at).setHours(hours, minutes, 0, 0));
}

const inOrder = (left: Planned, right: Planned) => left.at - right.at || left.id.localeCompare(right.id);

/**
 * When a post goes out if the person says yes now. Its channel takes only so many in 24 hours: what went out and what
 * was approved for earlier comes first.
 */
export function timeAmong(all: readonly Others[], post: Planned, channel?: Sending, now = new Date()): Date {
  const earliest = Math.max(post.at * 1000, now.getTime());
  if (!channel) return new Date(earliest);
  const others = all.filter(({ id, channelId }) => id !== post.id && channelId === channel.id);
  const out = others
    .flatMap(({ status, sentAt }) => (status === "sent" ? [(sentAt ?? 0) * 1000] : []))
    .sort((left, right) => left - right);
  const before = others.filter((one) => one.status === "approved" && inOrder(one, post) < 0).sort(inOrder);
  for (const { at, exact } of [...before, post]) {
    const time = Math.max(at * 1000, now.getTime());
    const full = out.at(-channel.dailyLimit);
    out.push(openingTime(full === undefined ? time : Math.max(time, full + day), exact, channel));
  }
  return new Date(out.at(-1)!);
}

/** Why an approved post has to wait though its time has come. */
export function obstacleIn(channel: Pick<Channel, "enabled" | "signedOut"> | undefined): string | undefined {
  if (!channel) return t("Its channel was removed.", "Jeho kanál už tu není.");
  if (channel.signedOut) return t("It has to wait until you sign in again.", "Bude čekat, než se znovu přihlásíte.");
  if (!channel.enabled) return t("It has to wait: its channel is paused.", "Bude čekat: jeho kanál je pozastavený.");
  return undefined;
}
