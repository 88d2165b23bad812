import type { Token, Tokens } from "marked";
import { Fragment, type ReactNode, Suspense, createElement, memo, useContext, useRef } from "react";
import { call } from "../bridge/call";
import { openLink } from "../bridge/openLink";
import { renderAnswerBlock } from "./AnswerBlocks";
import { Code } from "./Code";
import css from "./Markdown.module.css";
import { HeadingLevelContext, type MarkdownProps, OnTickContext } from "./Markdown";
import { type Block, type ParsedText, readBlocks, readForApproval } from "./blocks";
import { decodeEntities, decodePath } from "./decoding";
import { FileFinderContext, openFile } from "./outputFiles";
import type { FormulaToken } from "./formulas";
import { lazyWithPreload } from "./lazyWithPreload";
import { report } from "./Toast";
import { TextWithPageLinks } from "./TextWithPageLinks";
import { FileLink, InsideLinkContext, PathLink, splitAtPaths } from "./PathLink";

const Formula = lazyWithPreload(() => import("./Formula"));

function renderFormula({ text, raw, display }: FormulaToken) {
  return (
    <span className={css.formula} data-display={display || undefined}>
      <Suspense fallback={raw}>
        <Formula tex={text} display={display} />
      </Suspense>
    </span>
  );
}

/**
 * Returns a function that opens the link: web pages in the browser, local files in their program. Undefined for other
 * links, which are shown as text.
 */
function linkOpener(href: string): (() => Promise<unknown>) | undefined {
  if (/^https?:/i.test(href)) return () => openLink(href);
  const path = href.replace(/^file:\/\/(?=\/)/i, "");
  if (path.startsWith("/") && !path.startsWith("//")) return () => call("open_local", { path: decodePath(path) });
  return undefined;
}

/**
 * Inline code. It links to a file if the run has created one of that name, or if it is the path of an existing file.
 */
function InlineCode({ text }: { text: string }) {
  const path = useContext(FileFinderContext)(text);
  const name = <code>{text}</code>;
  return path ? <FileLink path={path}>{name}</FileLink> : <PathLink path={text}>{name}</PathLink>;
}

function Link({ href, children }: { href: string; children: ReactNode }) {
  const outputFile = useContext(FileFinderContext)(decodePath(href));
  if (href.startsWith("#/")) return <a href={href}>{children}</a>; // a page of this app
  const open = outputFile ? async () => openFile(outputFile) : linkOpener(href);
  if (!open) return <>{children}</>;
  return (
    <a
      href={href}
      title={href}
      onClick={(event) => {
        event.preventDefault();
        open().catch(report);
      }}
    >
      <InsideLinkContext value>{children}</InsideLinkContext>
    </a>
  );
}

/** Returns the address of a `mailto:` link. It is shown as text, since no mail program can be opened from here. */
const recipientOf = (href: string) => decodePath(/^mailto:([^?]+)/i.exec(href)?.[1] ?? "");

const renderText = (text: string) =>
  splitAtPaths(text).map((piece, index) =>
    index % 2 ? (
      <PathLink key={index} path={piece}>
        {piece}
      </PathLink>
    ) : (
      <TextWithPageLinks key={index} text={piece} />
    ),
  );

function renderTokens(tokens: Token[] = []): ReactNode[] {
  return tokens.map((token, index) => <Fragment key={index}>{renderInline(token)}</Fragment>);
}

function renderInline(token: Token): ReactNode {
  switch (token.type) {
    case "strong":
      return <strong>{renderTokens(token.tokens)}</strong>;
    case "em":
      return <em>{renderTokens(token.tokens)}</em>;
    case "del":
      return <del>{renderTokens(token.tokens)}</del>;
    case "codespan":
      return <InlineCode text={token.text} />;
    case "br":
      return <br />;
    case "checkbox":
      return <TaskCheckbox label={(token as Tokens.Generic).label} done={token.checked} />;
    case "superscript":
      return <sup>{token.text}</sup>;
    case "formula":
      return renderFormula(token as FormulaToken);
    case "link": {
      const text = renderTokens(token.tokens);
      const recipient = recipientOf(token.href);
      if (!recipient) return <Link href={token.href}>{text}</Link>;
      return token.text === recipient ? text : [...text, ` (${recipient})`];
    }
    case "image":
      return <Link href={token.href}>{token.text || token.href}</Link>;
    default:
      if ("tokens" in token && token.tokens) return renderTokens(token.tokens);
      return renderText(decodeEntities("text" in token ? String(token.text) : token.raw));
  }
}

/** Cells with more characters than this contain sentences, not names or numbers. */
const sentenceLength = 20;

interface TableRowProps {
  cells: Tokens.TableCell[];
  tag: "th" | "td";
}

/** Memoized, so that a table that streams in doesn't render its existing rows again. */
const TableRow = memo(
  ({ cells, tag }: TableRowProps) => (
    <tr>
      {cells.map(({ text, align, tokens }, index) => {
        const look = {
          style: { textAlign: align ?? undefined },
          "data-sentence": text.length > sentenceLength || undefined,
        };
        // An empty corner cell is not a heading.
        return createElement(text ? tag : "td", { key: index, ...look }, ...renderTokens(tokens));
      })}
    </tr>
  ),
  (before, after) =>
    before.cells.length === after.cells.length &&
    before.cells.every(({ text, align }, index) => {
      const now = after.cells[index]!;
      return text === now.text && align === now.align;
    }),
);

function renderTable({ header, rows }: Tokens.Table) {
  return (
    <div className={css.table} tabIndex={0}>
      <table dir="auto">
        <thead>
          <TableRow cells={header} tag="th" />
        </thead>
        <tbody>
          {rows.map((row, index) => (
            <TableRow key={index} cells={row} tag="td" />
          ))}
        </tbody>
      </table>
    </div>
  );
}

function TaskCheckbox({ label, done }: { label: string; done: boolean }) {
  const tick = useContext(OnTickContext);
  return (
    <input
      type="checkbox"
      aria-label={label}
      checked={done}
      disabled={!tick}
      onChange={(event) => tick?.(event.currentTarget)}
    />
  );
}

const Item = memo(
  ({ item, streaming }: { item: Tokens.ListItem; streaming: boolean }) => (
    <li dir="auto" value={item.value} data-task={item.task || undefined}>
      {item.tokens.map((token, at) => (
        <Fragment key={at}>
          {token.type === "text" || token.type === "checkbox" ? renderInline(token) : renderBlock(token, streaming)}
        </Fragment>
      ))}
    </li>
  ),
  (before, after) =>
    before.item.raw === after.item.raw &&
    before.item.value === after.item.value &&
    before.item.loose === after.item.loose &&
    before.streaming === after.streaming,
);

function renderList({ ordered, start, items }: Tokens.List, streaming: boolean) {
  const entries = items.map((item, index) => (
    <Item key={index} item={item} streaming={streaming && index === items.length - 1} />
  ));
  return ordered ? (
    <ol dir="auto" start={Number(start)}>
      {entries}
    </ol>
  ) : (
    <ul dir="auto">{entries}</ul>
  );
}

function Heading({ depth, children }: { depth: number; children: ReactNode }) {
  const level = Math.min(6, depth + useContext(HeadingLevelContext));
  return createElement(`h${level}`, { "data-depth": depth, dir: "auto" }, children);
}

function renderBlock(token: Token, streaming: boolean): ReactNode {
  switch (token.type) {
    case "heading":
      return <Heading depth={token.depth}>{renderTokens(token.tokens)}</Heading>;
    case "code":
      return (
        renderAnswerBlock(token.lang, token.text, streaming) ?? (
          <Code
            text={token.text}
            language={token.lang?.split(/[\s:{]/)[0]}
            streaming={streaming}
            showAll={(token as Tokens.Generic).whole}
          />
        )
      );
    case "blockquote":
      return (
        <blockquote dir="auto">
          {token.tokens?.map((inner, index) => (
            <Fragment key={index}>{renderBlock(inner, streaming)}</Fragment>
          ))}
        </blockquote>
      );
    case "list":
      return renderList(token as Tokens.List, streaming);
    case "table":
      return renderTable(token as Tokens.Table);
    case "formula":
      return <p>{renderFormula(token as FormulaToken)}</p>;
    case "hr":
      return <hr />;
    case "space":
    case "def":
      return null;
    case "html":
      return <p dir="auto">{token.text.trim()}</p>;
    default:
      return (
        <p dir="auto">{"tokens" in token && token.tokens ? renderTokens(token.tokens) : decodeEntities(token.raw)}</p>
      );
  }
}

const RenderedBlock = memo(
  ({ token, streaming }: { token: Token; streaming: boolean }) => renderBlock(token, streaming),
  (before, after) => before.token.raw === after.token.raw && before.streaming === after.streaming,
);

const groupSize = 24;

interface BlockGroupProps {
  blocks: Block[];
  streaming: boolean;
}

/** A group of blocks. New text in a long answer only renders the last group again. */
const BlockGroup = memo(
  ({ blocks, streaming }: BlockGroupProps) => (
    <div className={css.group}>
      {blocks.map(({ token, start }, index) => (
        <RenderedBlock key={start} token={token} streaming={streaming && index === blocks.length - 1} />
      ))}
    </div>
  ),
  // Blocks are only replaced at the end.
  (before, after) =>
    before.streaming === after.streaming &&
    before.blocks.length === after.blocks.length &&
    before.blocks.at(-1) === after.blocks.at(-1),
);

export default function FormattedText({ text, streaming = false, keepLineBreaks, forApproval }: MarkdownProps) {
  const read = useRef<ParsedText & { streaming: boolean; forApproval?: boolean }>(undefined);
  const known = read.current;
  // Link definitions may come at the end of the text, so it is parsed again when complete.
  const isNowComplete = known?.streaming && !streaming && Object.keys(known.links).length > 0;
  if (known?.text !== text || known.forApproval !== forApproval || isNowComplete) {
    const found = forApproval ? readForApproval(text) : readBlocks(text, streaming ? known : undefined, keepLineBreaks);
    read.current = { ...found, streaming, forApproval };
  }
  const { blocks, links } = read.current!;
  const names = streaming ? "" : Object.keys(links).join(); // changed definitions change where links lead
  const groups = [];
  for (let from = 0; from < blocks.length; from += groupSize) {
    const last = from + groupSize >= blocks.length;
    groups.push(
      <BlockGroup
        key={`${names} ${from}`}
        blocks={blocks.slice(from, from + groupSize)}
        streaming={streaming && last}
      />,
    );
  }
  return groups;
}
