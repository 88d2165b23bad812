import { Play } from "lucide-react";
import { createContext, useContext } from "react";
import { openLink } from "../bridge/openLink";
import { t } from "../texts";
import css from "./AnswerBlocks.module.css";
import { Button } from "./Button";
import { PlainText } from "./PlainText";
import { BusyIndicator } from "./Progress";
import { report } from "./Toast";
import {
  type News,
  type Story,
  type Suggestion,
  toRecords,
  formatStoryTime,
  readJson,
  readNews,
  readSuggestions,
  toText,
  watchHeading,
} from "./answerData";

/** Renders the blocks that agents answer as data: news, suggestions and posts. */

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

/** A news briefing with its sections. */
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
                <small>{[story.source, formatStoryTime(story.time)].filter(Boolean).join(" · ")}</small>
              </li>
            ))}
          </ul>
        </section>
      ))}
      {news.watch.length > 0 && (
        <aside>
          <h3>{watchHeading()}</h3>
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

/** Callback that sends a suggestion to the agent that made it. Without it, suggestions have no button. */
export const SuggestionContext = createContext<((suggestion: Suggestion) => Promise<unknown>) | undefined>(undefined);

export function Suggestions({ suggestions }: { suggestions: Suggestion[] }) {
  const send = useContext(SuggestionContext);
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

/** Posts that an agent has written for the user's channels. They wait for approval in Promotion. */
export function Posts({ posts }: { posts: Record<string, unknown>[] }) {
  return (
    <ul role="list" className={css.suggestions}>
      {posts.map((post, index) => (
        <li key={index}>
          <div>
            <strong>{toText(post.channel)}</strong>{" "}
            {toText(post.at) && <small>{formatStoryTime(toText(post.at), "")}</small>}
            <p className={css.post}>{toText(post.text)}</p>
          </div>
        </li>
      ))}
    </ul>
  );
}

/** Renders a `tavrel-…` code block. Returns undefined for other languages and for invalid data. */
export function renderAnswerBlock(language: string | undefined, written: string, streaming: boolean) {
  if (!/^tavrel-(news|suggestions|posts)$/.test(language ?? "")) return undefined;
  if (streaming) return <BusyIndicator small label={t("Writing…", "Píše se…")} />;
  const posts = language === "tavrel-posts" ? toRecords(readJson(written)) : [];
  if (posts.length > 0) return <Posts posts={posts} />;
  const news = language === "tavrel-news" ? readNews(written) : undefined;
  if (news) return <Briefing news={news} />;
  const suggestions = language === "tavrel-suggestions" ? readSuggestions(written) : undefined;
  return suggestions && <Suggestions suggestions={suggestions} />;
}
