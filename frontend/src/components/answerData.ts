import { formatDateTime, t } from "../texts";
import { decodeEntities } from "./decoding";

/** Parses the blocks that agents answer as data. */

export interface Story {
  title: string;
  url?: string;
  source?: string;
  /** In UTC, "2026-03-09 07:05". */
  time?: string;
  why?: string;
}

export interface News {
  summary: string;
  sections: { title: string; items: Story[] }[];
  watch: string[];
}

export interface Suggestion {
  title: string;
  why?: string;
  prompt: string;
}

export const toText = (value: unknown) => (typeof value === "string" ? decodeEntities(value) : "");
export const toRecords = (value: unknown): Record<string, unknown>[] =>
  Array.isArray(value) ? value.filter((one) => typeof one === "object" && one !== null) : [];

export function readJson(written: string): Record<string, unknown> | undefined {
  try {
    const value: unknown = JSON.parse(written);
    return typeof value === "object" && value !== null ? (value as Record<string, unknown>) : undefined;
  } catch {
    return undefined;
  }
}

export function readNews(written: string): News | undefined {
  const news = readJson(written);
  if (!news || !toText(news.summary)) return undefined;
  return {
    summary: toText(news.summary),
    sections: toRecords(news.sections).map(({ title, items }) => ({
      title: toText(title),
      items: toRecords(items).map((item) => ({
        title: toText(item.title),
        url: typeof item.url === "string" && /^https?:/.test(item.url) ? item.url : undefined,
        source: toText(item.source),
        time: toText(item.time),
        why: toText(item.why),
      })),
    })),
    watch: Array.isArray(news.watch) ? news.watch.map(toText).filter(Boolean) : [],
  };
}

export function readSuggestions(written: string): Suggestion[] | undefined {
  const found = readJson(written);
  if (!Array.isArray(found?.suggestions)) return undefined;
  return toRecords(found.suggestions)
    .map(({ title, why, prompt }) => ({ title: toText(title), why: toText(why), prompt: toText(prompt) }))
    .filter(({ title, prompt }) => title && prompt);
}

export function formatStoryTime(time: string | undefined, zone = "Z") {
  const at = Date.parse(`${time?.trim().replace(" ", "T")}${zone}`);
  return Number.isNaN(at) ? time : formatDateTime(at / 1000);
}

export const watchHeading = () => t("What to watch next", "Co sledovat dál");

const linkOf = ({ title, url }: Story) =>
  url ? `[${title}](${url.replaceAll("(", "%28").replaceAll(")", "%29")})` : title;

function newsInWords({ summary, sections, watch }: News): string {
  const stories = sections.map(({ title, items }) => {
    const lines = items.map((story) => {
      const from = [story.source, formatStoryTime(story.time)].filter(Boolean).join(" · ");
      return `- ${[linkOf(story), story.why, from].filter(Boolean).join("  \n  ")}`;
    });
    return `### ${title}\n\n${lines.join("\n")}`;
  });
  const next = watch.length > 0 && `### ${watchHeading()}\n\n${watch.map((one) => `- ${one}`).join("\n")}`;
  return [summary, ...stories, next].filter(Boolean).join("\n\n");
}

function dataInWords(kind: string, written: string): string | undefined {
  if (kind === "news") {
    const news = readNews(written);
    return news && newsInWords(news);
  }
  if (kind === "suggestions")
    return readSuggestions(written)
      ?.map(({ title, why, prompt }) => `- ${[`**${title}**`, why, prompt].filter(Boolean).join("  \n  ")}`)
      .join("\n");
  const posts = toRecords(readJson(written)).map((post) =>
    [`**${toText(post.channel)}**`, toText(post.text)].join("\n\n"),
  );
  return posts.length > 0 ? posts.join("\n\n") : undefined;
}

/** Returns an answer as plain Markdown, with data blocks converted to text. */
export const answerInWords = (answer: string) =>
  answer.replace(
    /```tavrel-(news|suggestions|posts)\s([^]*?)```/g,
    (block, kind: string, written: string) => dataInWords(kind, written) ?? block,
  );
