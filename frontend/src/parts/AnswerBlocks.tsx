import { Play } from "lucide-react";
import { createContext, useContext } from "react";
import { openLink } from "../bridge/links";
import { formatMoment, t } from "../texts";
import css from "./AnswerBlocks.module.css";
import { Button } from "./Button";
import { PlainText } from "./PlainText";
import { Working } from "./Progress";
import { report } from "./Toast";
import { decode } from "./entities";

/** What agents answer as data, because it is shown as more than text. */

interface Story {
  title: string;
  url?: string;
  source?: string;
  /** In UTC, "2026-03-09 07:05". */
  time?: string;
  why?: string;
}

interface News {
  summary: string;
  sections: { title: string; items: Story[] }[];
  watch: string[];
}

export interface Suggestion {
  title: string;
  why?: string;
  prompt: string;
}

const text = (value: unknown) => (typeof value === "string" ? decode(value) : "");
const list = (value: unknown): Record<string, unknown>[] =>
  Array.isArray(value) ? value.filter((one) => typeof one === "object" && one !== null) : [];

function readJson(written: string): Record<string, unknown> | undefined {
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

function momentOf(time: string | undefined, zone = "Z") {
  const at = Date.parse(`${time?.trim().replace(" ", "T")}${zone}`);
  return Number.isNaN(at) ? time : formatMoment(at / 1000);
}

function Headline({ title, url }: Story) {
  if (!url) return <strong>{title}</strong>;
  return (
    <a
      href={url}
      title={url}
      onClick={(event) => {
        event.preventDefault();
        openLink(url).catch(report);
      }}
    >
      {title}
    </a>
  );
}

/** The news of a day as a page to read. */
export function Briefing({ news }: { news: News }) {
  return (
    <section className={css.news}>
      <p className={css.summary}>{news.summary}</p>
      {news.sections.map((section, index) => (
        <section key={index}>
          <h3>{section.title}</h3>
          <ul role="list">
            {section.items.map((story, place) => (
              <li key={place}>
                <Headline {...story} />
                {story.why && <p>{story.why}</p>}
                <small>{[story.source, momentOf(story.time)].filter(Boolean).join(" · ")}</small>
              </li>
            ))}
          </ul>
        </section>
      ))}
      {news.watch.length > 0 && (
        <aside>
          <h3>{t("What to watch next", "Co sledovat dál")}</h3>
          <ul>
            {news.watch.map((one) => (
              <li key={one}>{one}</li>
            ))}
          </ul>
        </aside>
      )}
    </section>
  );
}

/** Sends a suggestion to the agent that made it. */
export const Suggested = createContext<((suggestion: Suggestion) => Promise<unknown>) | undefined>(undefined);

export function Suggestions({ suggestions }: { suggestions: Suggestion[] }) {
  const send = useContext(Suggested);
  if (suggestions.length === 0) return <p>{t("Nothing to suggest today.", "Dnes není co navrhnout.")}</p>;
  return (
    <ul role="list" className={css.suggestions}>
      {suggestions.map((suggestion, index) => (
        <li key={index}>
          <div>
            <strong>{suggestion.title}</strong>
            {suggestion.why && <p>{suggestion.why}</p>}
            <PlainText text={suggestion.prompt} />
          </div>
          {send && (
            <Button size="small" tone="main" icon={Play} onPress={() => send(suggestion)}>
              {t("Do it", "Udělej to")}
            </Button>
          )}
        </li>
      ))}
    </ul>
  );
}

/** What an agent has written for the person's channels. It waits for them in Promotion. */
export function Posts({ posts }: { posts: Record<string, unknown>[] }) {
  return (
    <ul role="list" className={css.suggestions}>
      {posts.map((post, index) => (
        <li key={index}>
          <div>
            <strong>{text(post.channel)}</strong> {text(post.at) && <small>{momentOf(text(post.at), "")}</small>}
            <p className={css.post}>{text(post.text)}</p>
          </div>
        </li>
      ))}
    </ul>
  );
}

/** A block that has a look of its own; nothing where it is written otherwise than it should be. */
export function drawAnswerBlock(language: string | undefined, written: string, growing: boolean) {
  if (!/^tavrel-(news|suggestions|posts)$/.test(language ?? "")) return undefined;
  if (growing) return <Working small label={t("Writing…", "Píše se…")} />;
  const posts = language === "tavrel-posts" ? list(readJson(written)) : [];
  if (posts.length > 0) return <Posts posts={posts} />;
  const news = language === "tavrel-news" ? readNews(written) : undefined;
  if (news) return <Briefing news={news} />;
  const suggestions = language === "tavrel-suggestions" ? readSuggestions(written) : undefined;
  return suggestions && <Suggestions suggestions={suggestions} />;
}
