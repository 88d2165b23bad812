import type { Channel } from "../bridge/channels";
import type { Post, SimilarPost } from "../bridge/posts";
import { formatFutureTime, truncate, t } from "../texts";

type PlannedPost = Pick<Post, "id" | "at"> & { exact?: Post["exact"] | null };
type ChannelPost = PlannedPost & Pick<Post, "channelId" | "status"> & { sentAt?: number | null };
type ChannelLimits = Pick<Channel, "id" | "dailyLimit"> & { sendTime?: string | null };

const day = 86_400_000;

/** Returns when the post can be sent. Some channels send nothing before a certain time of day. */
function openingTime(at: number, exact: PlannedPost["exact"], { sendTime }: ChannelLimits): number {
  const [hours, minutes] = sendTime?.split(":").map(Number) ?? [];
  if (exact || hours === undefined || minutes === undefined) return at;
  return Math.max(at, new Date(at).setHours(hours, minutes, 0, 0));
}

const comparePublishTime = (left: PlannedPost, right: PlannedPost) =>
  left.at - right.at || left.id.localeCompare(right.id);

/**
 * Returns when a post is sent if the user approves it now. A channel sends a limited number in 24 hours. Of the posts
 * that are due, the one planned first is sent first.
 */
export function estimatePublishTime(
  all: readonly ChannelPost[],
  post: PlannedPost,
  channel?: ChannelLimits,
  now = new Date(),
): Date {
  if (!channel) return new Date(Math.max(post.at * 1000, now.getTime()));
  const others = all.filter(({ id, channelId }) => id !== post.id && channelId === channel.id);
  const sentTimes = others
    .flatMap(({ status, sentAt }) => (status === "sent" ? [(sentAt ?? 0) * 1000] : []))
    .filter((time) => time < now.getTime() + day) // ignores dates from a clock that was ahead
    .sort((left, right) => left - right);
  const waiting = [post, ...others.filter(({ status }) => status === "approved")].sort(comparePublishTime);
  // Posts with an exact time form a queue of their own. Each queue is ordered by planned time.
  const queues = [true, false].map((exact) => waiting.filter((one) => Boolean(one.exact) === exact));
  for (;;) {
    const nextFreeTime = (sentTimes.at(-channel.dailyLimit) ?? -Infinity) + day;
    const [next] = queues
      .filter(({ length }) => length > 0)
      .map((queue) => {
        const { at, exact } = queue[0]!;
        return { queue, time: openingTime(Math.max((at || 0) * 1000, now.getTime(), nextFreeTime), exact, channel) };
      })
      .sort((left, right) => left.time - right.time || comparePublishTime(left.queue[0]!, right.queue[0]!));
    if (next!.queue.shift() === post) return new Date(next!.time);
    sentTimes.push(next!.time);
  }
}

/** Question before approving a post that is similar to another one. `time`: when that one is sent. */
export const similarPostQuestion = ({ text, sentAt }: SimilarPost, time: Date) =>
  t(
    "There is a similar post ({0}): “{1}”. Should both go out?",
    "Je tu podobný příspěvek ({0}): „{1}“. Mají vyjít oba?",
    formatFutureTime(sentAt ? new Date(sentAt * 1000) : time),
    truncate(text || t("Story", "Příběh"), 80),
  );

/** Returns why an approved post can't be sent on time. */
export function channelBlocker(channel: Pick<Channel, "enabled" | "signedOut"> | undefined): string | undefined {
  if (!channel) return t("Its channel was removed.", "Jeho kanál už tu není.");
  if (channel.signedOut) return t("It has to wait until you sign in again.", "Bude čekat, než se znovu přihlásíte.");
  if (!channel.enabled) return t("It has to wait: its channel is paused.", "Bude čekat: jeho kanál je pozastavený.");
  return undefined;
}
