import { type Channel } from "../../bridge/channels";
import { networkNames } from "../../bridge/networkNames";
import type { Post } from "../../bridge/posts";
import { formatNumber, t } from "../../texts";
import { explain } from "../../texts/problems";

/** How a network shows a post, and what it takes. */
interface Rules {
  /** Its picture comes first, the text below. */
  isPicture?: boolean;
  /** How high a picture is shown at most, in parts of its width. */
  tallest?: number;
  /** The characters that people see before they press "more". */
  visible?: number;
  longest?: number;
  /** Where the person sees whether a post is there. */
  home?: string;
}

const rules: Record<string, Rules> = {
  instagram: { isPicture: true, tallest: 1.25, visible: 125, longest: 2200, home: "https://www.instagram.com/" },
  tiktok: { isPicture: true, tallest: 1.5, visible: 100, longest: 2200, home: "https://www.tiktok.com/" },
  youtube: { isPicture: true, tallest: 0.5625, visible: 100, home: "https://studio.youtube.com/" },
  facebook: { tallest: 1.25, visible: 470, home: "https://www.facebook.com/" },
  linkedin: { tallest: 1.25, visible: 210, longest: 3000, home: "https://www.linkedin.com/feed/" },
  discord: { longest: 2000, home: "https://discord.com/channels/@me" },
  reddit: { home: "https://www.reddit.com/" },
  x: { home: "https://x.com/home" },
  gmail: { isPicture: true, tallest: 0.75, home: "https://mail.google.com/" },
  outlook: { isPicture: true, tallest: 0.75, home: "https://outlook.live.com/mail/" },
};
export const rulesOf = (platform: string): Rules => rules[platform] ?? {};

/** The text as people see it at first, and what they see after pressing "more". */
export function cutText(text: string, visible = Infinity): [seen: string, later: string] {
  const letters = [...text];
  if (letters.length <= visible) return [text, ""];
  const seen = letters
    .slice(0, visible)
    .join("")
    .replace(/\s+\S*$/, "");
  return [seen, text.slice(seen.length)];
}

export const isVideo = (path: string) => /\.(mp4|mov|webm)$/i.test(path);

/** What is wrong with its pictures and videos, in the sentence with which the back end would refuse it. */
function faultOfMedia({ media, placement }: Post, platform: string): string | undefined {
  const videos = media.filter(isVideo).length;
  if (placement === "story" && platform === "facebook" && (media.length !== 1 || videos > 0))
    return "A Facebook Story here is one picture (video Stories: post them in Facebook)";
  if (platform === "instagram" && media.length !== 1) return "Instagram needs exactly one picture or one Reel video";
  if (platform === "tiktok" && videos === 0) return "A TikTok post needs a video";
  if (platform === "youtube" && (media.length !== 1 || videos !== 1)) return "YouTube needs exactly one video";
  if (platform === "linkedin" && videos > 0)
    return "This LinkedIn adapter accepts text and pictures; video needs the video upload API";
  return undefined;
}

/** Why the network would not take the post as it is. */
export function faultOf(post: Post, { platform }: Pick<Channel, "platform">): string | undefined {
  const fault = faultOfMedia(post, platform);
  if (fault) return explain(fault);
  const { longest } = rulesOf(platform);
  const length = [...post.text].length;
  if (!longest || length <= longest) return undefined;
  return t(
    "{0} takes up to {1} characters. This one has {2}.",
    "{0} bere texty do {1} znaků. Tento jich má {2}.",
    networkNames[platform]!,
    formatNumber(longest),
    formatNumber(length),
  );
}
