import { formatMoment, t } from "../texts";
import { decode } from "./entities";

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

export const text = (value: unknown) => (typeof value === "string" ? decode(value) : "");
export const list = (value: unknown): Record<string, unknown>[] =>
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
  if (!news || !text(news.summary)) return undefined;
  return {
    summary: text(news.summary),
    sections: list(news.sections).map(({ title, items }) => ({
      title: text(title),
      items: list(items).map((item) => ({
        title: text(item.title),
        url: typeof item.url === "string" && /^https?:/.test(item.url) ? item.url : undefined,
        source: text(item.source),
        time: text(item.time),
        why: text(item.why),
      })),
    })),
    watch: Array.isArray(news.watch) ? news.watch.map(text).filter(Boolean) : [],
  };
}

export function readSuggestions(written: string): Suggestion[] | undefined {
  const found = readJson(written);
  if (!Array.isArray(found?.suggestions)) return undefined;
  return list(found.suggestions)
    .map(({ title, why, prompt }) => ({ title: text(title), why: text(why), prompt: text(prompt) }))
    .filter(({ title, prompt }) => title && prompt);
}

export function momentOf(time: string | undefined, zone = "Z") {
  const at = Date.parse(`${time?.trim().replace(" ", "T")}${zone}`);
  return Number.isNaN(at) ? time : formatMoment(at / 1000);
}

export const toWatch = () => t("What to watch next", "Co sledovat dál");

const linkOf = ({ title, url }: Story) =>
  url ? `[${title}](${url.replaceAll("(", "%28").replaceAll(")", "%29")})` : title;

function newsInWords({ summary, sections, watch }: News): string {
  const stories = sections.map(({ title, items }) => {
    const lines = items.map((story) => {
      const from = [story.source, momentOf(story.time)].filter(Boolean).join(" · ");
      return `- ${[linkOf(story), story.why, from].filter(Boolean).join("  \n  ")}`;
    });
    return `### ${title}\n\n${lines.join("\n")}`;
  });
  const next = watch.length > 0 && `### ${toWatch()}\n\n${watch.map((one) => `- ${one}`).join("\n")}`;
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
  const posts = list(readJson(written)).map((post) => [`**${text(post.channel)}**`, text(post.text)].join("\n\n"));
  return posts.length > 0 ? posts.join("\n\n") : undefined;
}

/** Returns an answer as plain Markdown, with data blocks converted to text. */
export const inWords = (answer: string) =>
  answer.replace(
    /```tavrel-(news|suggestions|posts)\s([^]*?)```/g,
    (block, kind: string, written: string) => dataInWords(kind, written) ?? block,
  );
