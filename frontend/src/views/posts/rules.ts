import table from "../../../../src/promotion/publishing/networks.json";
import { type Channel } from "../../bridge/channels";
import { networkNames } from "../../bridge/networkNames";
import type { Post } from "../../bridge/posts";
import { formatNumber, t } from "../../texts";
import { explain } from "../../texts/problems";

type CheckedPost = Pick<Post, "text" | "title" | "placement" | "media" | "mediaBytes">;

/** How a network shows a post. */
interface NetworkDisplay {
  /** The picture comes first, with the text below. */
  isPicture?: boolean;
  /** Maximum height of a picture, relative to its width. */
  tallest?: number;
  /** Page on which the user can check whether a post was published. */
  home?: string;
}

const networkDisplays: Record<string, NetworkDisplay> = {
  instagram: { isPicture: true, home: "https://www.instagram.com/" },
  tiktok: { isPicture: true, tallest: 1.5, home: "https://www.tiktok.com/" },
  youtube: { isPicture: true, tallest: 0.5625, home: "https://studio.youtube.com/" },
  facebook: { tallest: 1.25, home: "https://www.facebook.com/" },
  linkedin: { tallest: 1.25, home: "https://www.linkedin.com/feed/" },
  discord: { home: "https://discord.com/channels/@me" },
  reddit: { home: "https://www.reddit.com/" },
  x: { home: "https://x.com/home" },
  gmail: { isPicture: true, tallest: 0.75, home: "https://mail.google.com/" },
  outlook: { isPicture: true, tallest: 0.75, home: "https://outlook.live.com/mail/" },
};

/** Limits of a network. The members are described in src/promotion/publishing/limits.h. */
interface Limits {
  longest?: number;
  longestTitle?: number;
  paid?: boolean;
  visible?: number;
  feed?: MediaCounts;
  story?: MediaCounts;
  /** Pictures of another shape are cropped. */
  picture?: { megabytes?: number; megapixels?: number; tallest?: number; widest?: number };
  video?: number;
  together?: object;
}
interface MediaCounts {
  least?: number;
  most?: number;
  leastVideos?: number;
  mostVideos?: number;
  videoAlone?: boolean;
  refusal?: string;
}
const limits: Record<string, Limits | undefined> = table;

export const rulesOf = (platform: string): NetworkDisplay & Limits => ({
  ...networkDisplays[platform],
  ...limits[platform],
});

/** Splits the text into the part that is visible at first, and the part behind "more". */
export function splitAtMore(text: string, visible = Infinity): [seen: string, later: string] {
  const letters = [...text];
  if (letters.length <= visible) return [text, ""];
  const seen = letters
    .slice(0, visible)
    .join("")
    .replace(/\s+\S*$/, "");
  return [seen, text.slice(seen.length)];
}

export const isVideo = (path: string) => /\.(mp4|mov|webm)$/i.test(path);

/** Whether the file is sent in its full size. Photos are reduced if necessary, but not videos and GIFs. */
const isSentInFullSize = (path: string) => isVideo(path) || /\.gif$/i.test(path);

/** Returns what is wrong with the pictures and videos, in the words with which the back end would reject them. */
function mediaProblem({ media, placement }: CheckedPost, { feed, story }: Limits): string | undefined {
  const counts = placement === "story" ? story : feed;
  if (!counts) return undefined;
  const { least = 0, most = media.length, leastVideos = 0, mostVideos = media.length, refusal } = counts;
  const videos = media.filter(isVideo).length;
  const isAccepted = media.length >= least && media.length <= most && videos >= leastVideos && videos <= mostVideos;
  return isAccepted ? undefined : explain(refusal);
}

const countCharacters = (text: string) => [...text].length;

/** Emoji of several characters: flags, keycaps, and those with modifiers. */
const combinedEmoji = /\p{RI}{2}|[\d#*]\ufe0f\u20e3|\p{ExtPict}(?:\ufe0f|\p{EMod}|\u200d\p{ExtPict})+/gu;

/** Characters that X counts once. */
const countedOnce = /[\0-\u10ff\u2000-\u200d\u2010-\u201f\u2032-\u2037]/;

/**
 * Returns the length of a text as the network counts it. X counts a URL as 23 characters, and emoji, East Asian
 * characters and signs such as "…" twice.
 */
function lengthOn(platform: string, text: string): number {
  if (platform !== "x") return countCharacters(text);
  const short = text.replace(/https?:\/\/\S+/g, "a".repeat(23)).replace(combinedEmoji, "aa");
  return [...short].reduce((length, letter) => length + (countedOnce.test(letter) ? 1 : 2), 0);
}

/** Returns why the network would reject the post, undefined if it accepts it. */
export function findPostProblem(post: CheckedPost, { platform }: Pick<Channel, "platform">): string | undefined {
  const rules = rulesOf(platform);
  const problem = mediaProblem(post, rules);
  if (problem) return problem;
  const { longest, longestTitle, paid } = rules;
  const name = networkNames[platform]!;
  if (longestTitle && countCharacters(post.title ?? "") > longestTitle)
    return t(
      "{0} takes titles of up to {1} characters",
      "{0} bere nadpisy do {1} znaků",
      name,
      formatNumber(longestTitle),
    );
  const length = countCharacters(post.text);
  if (!longest || paid || length <= longest || post.placement === "story") return undefined;
  return t(
    "{0} takes up to {1} characters. This one has {2}.",
    "{0} bere texty do {1} znaků. Tento jich má {2}.",
    name,
    formatNumber(longest),
    formatNumber(length),
  );
}

/**
 * Returns a warning about media that won't be visible, or about limits that don't apply to all accounts. Only the user
 * knows whether they apply to theirs.
 */
export function findPostWarning(post: CheckedPost, { platform }: Pick<Channel, "platform">): string | undefined {
  const { longest = Infinity, paid, video, feed } = rulesOf(platform);
  const length = lengthOn(platform, post.text);
  if (feed?.videoAlone && post.media.length > 1 && post.media.some(isVideo))
    return t(
      "{0} shows a video alone, without the other pictures.",
      "{0} ukazuje video samotné, bez ostatních obrázků.",
      networkNames[platform]!,
    );
  if (paid && length > longest)
    return t(
      "{0} takes up to {1} characters, or more if you pay for it. This one has {2}.",
      "{0} bere texty do {1} znaků, delší jen od těch, kdo platí. Tento jich má {2}.",
      networkNames[platform]!,
      formatNumber(longest),
      formatNumber(length),
    );
  const largest = Math.max(0, ...(post.mediaBytes ?? []).filter((_, index) => isSentInFullSize(post.media[index]!)));
  if (video && largest > video * 2 ** 20)
    return t(
      "{0} takes videos of up to {1} MB, and larger ones only on boosted servers. This one has {2} MB.",
      "{0} bere videa do {1} MB, větší jen na vylepšených serverech. Toto má {2} MB.",
      networkNames[platform]!,
      formatNumber(video),
      formatNumber(Math.ceil(largest / 2 ** 20)),
    );
  return undefined;
}
