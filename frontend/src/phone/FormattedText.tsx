import type { Token, Tokens } from "marked";
import { Fragment, type ReactNode, createContext, createElement, memo, useContext, useMemo } from "react";
import { Button } from "../components/Button";
import markdown from "../components/Markdown.module.css";
import { type Suggestion, readNews, readSuggestions } from "../components/answerData";
import { readBlocks } from "../components/blocks";
import { decodeEntities } from "../components/decoding";
import { t } from "../texts";
import { Photo } from "./Pictures";
import css from "./phone.module.css";

/** Callback that sends a suggestion to the agent that made it. Without it, suggestions have no button. */
export const SuggestionContext = createContext<((suggestion: Suggestion) => Promise<unknown>) | undefined>(undefined);

const inline = (tokens: Token[] = []): ReactNode[] =>
  tokens.map((token, index) => <Fragment key={index}>{renderInline(token)}</Fragment>);

/**
 * Time of the answer. Part of the pictures' addresses, since phones cache pictures and an agent can overwrite a file.
 */
export const AnswerTimeContext = createContext(0);

function ComputerPicture({ path, text }: { path: string; text: string }) {
  const at = useContext(AnswerTimeContext);
  return (
    <>
      <Photo path={`/api/image?path=${encodeURIComponent(path)}&at=${at}`} />
      {text}
    </>
  );
}

const computerPath = /^(\/(?!\/)|file:|[a-z]:[/\\])/i;

/** Renders inline text. Links to files on the computer become plain text, but pictures from there are shown. */
function renderInline(token: Token): ReactNode {
  switch (token.type) {
    case "strong":
    case "em":
    case "del":
      return createElement(token.type, null, ...inline(token.tokens));
    case "codespan":
    case "formula":
      return <code>{token.text}</code>;
    case "br":
      return <br />;
    case "checkbox":
      return token.checked ? "☑ " : "☐ ";
    case "superscript":
      return <sup>{token.text}</sup>;
    case "link":
    case "image":
      if (token.type === "image" && computerPath.test(token.href))
        return <ComputerPicture path={token.href} text={token.text} />;
      if (!/^(https?|mailto):/i.test(token.href)) return token.text || token.href;
      return (
        <a href={token.href} target="_blank" rel="noreferrer">
          {token.type === "link" ? inline(token.tokens) : token.text || token.href}
        </a>
      );
    default:
      if ("tokens" in token && token.tokens) return inline(token.tokens);
      return decodeEntities("text" in token ? String(token.text) : token.raw);
  }
}

function News({ text }: { text: string }) {
  const news = readNews(text);
  if (!news) return null;
  return (
    <>
      <p>{news.summary}</p>
      {news.sections.map(({ title, items }, index) => (
        <Fragment key={index}>
          <h3 data-depth="3">{title}</h3>
          <ul>
            {items.map(({ title, url, why }, place) => (
              <li key={place}>
                {url ? (
                  <a href={url} target="_blank" rel="noreferrer">
                    {title}
                  </a>
                ) : (
                  <strong>{title}</strong>
                )}
                {why && <p>{why}</p>}
              </li>
            ))}
          </ul>
        </Fragment>
      ))}
    </>
  );
}

function Suggestions({ text }: { text: string }) {
  const send = useContext(SuggestionContext);
  return (readSuggestions(text) ?? []).map((suggestion, index) => (
    <section key={index} className={css.suggestion}>
      <strong>{suggestion.title}</strong>
      {suggestion.why && <p>{suggestion.why}</p>}
      {send && <Button onPress={() => send(suggestion)}>{t("Do it", "Udělej to")}</Button>}
    </section>
  ));
}

function renderTable({ header, rows }: Tokens.Table) {
  const line = (row: Tokens.TableCell[], tag: "th" | "td") =>
    row.map((cell, index) => createElement(tag, { key: index }, ...inline(cell.tokens)));
  return (
    <div className={markdown.table}>
      <table>
        <thead>
          <tr>{line(header, "th")}</tr>
        </thead>
        <tbody>
          {rows.map((row, index) => (
            <tr key={index}>{line(row, "td")}</tr>
          ))}
        </tbody>
      </table>
    </div>
  );
}

function renderBlock(token: Token): ReactNode {
  switch (token.type) {
    case "heading":
      return <h3 data-depth={token.depth}>{inline(token.tokens)}</h3>;
    case "list":
      return createElement(
        token.ordered ? "ol" : "ul",
        token.ordered ? { start: token.start } : null,
        ...(token as Tokens.List).items.map((item, index) => (
          <li key={index} value={item.value}>
            {item.tokens.map(renderKeyed)}
          </li>
        )),
      );
    case "code":
      if (token.lang === "tavrel-news") return <News text={token.text} />;
      if (token.lang === "tavrel-suggestions") return <Suggestions text={token.text} />;
      if (token.lang?.startsWith("tavrel-")) return null;
      return (
        <pre className={css.code} data-wrapped={!token.lang || undefined}>
          {token.text}
        </pre>
      );
    case "blockquote":
      return <blockquote>{token.tokens?.map(renderKeyed)}</blockquote>;
    case "table":
      return renderTable(token as Tokens.Table);
    case "hr":
      return <hr />;
    case "text":
      return inline(token.tokens ?? [token]);
    case "checkbox":
      return renderInline(token);
    case "space":
    case "def":
      return null;
    default:
      return <p>{"tokens" in token ? inline(token.tokens) : token.raw}</p>;
  }
}

const renderKeyed = (token: Token, index: number) => <Fragment key={index}>{renderBlock(token)}</Fragment>;

/** Formatted text by an agent. Raw HTML in it is shown as text. */
export const FormattedText = memo(function FormattedText({ text }: { text: string }) {
  const { blocks } = useMemo(() => readBlocks(text), [text]);
  return <div className={markdown.text}>{blocks.map(({ token }, index) => renderKeyed(token, index))}</div>;
});
