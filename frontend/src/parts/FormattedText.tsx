import type { Token, Tokens } from "marked";
import { Fragment, type ReactNode, Suspense, createElement, memo, useContext, useRef } from "react";
import { call } from "../bridge/call";
import { openLink } from "../bridge/links";
import { drawAnswerBlock } from "./AnswerBlocks";
import { Code } from "./Code";
import css from "./Markdown.module.css";
import { HeadingsAbove, type MarkdownProps, OnTick } from "./Markdown";
import { type Block, type ReadText, readBlocks, readWhole } from "./blocks";
import { decode, decodePath } from "./entities";
import { MadeFiles, openFile } from "./madeFiles";
import type { FormulaToken } from "./formulas";
import { later } from "./later";
import { report } from "./Toast";
import { Ways } from "./Ways";
import { FileLink, InsideLink, WholePath, piecesOf } from "./WholePath";

const Formula = later(() => import("./Formula"));

function drawFormula({ text, raw, display }: FormulaToken) {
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
function opener(href: string): (() => Promise<unknown>) | undefined {
  if (/^https?:/i.test(href)) return () => openLink(href);
  const path = href.replace(/^file:\/\/(?=\/)/i, "");
  if (path.startsWith("/") && !path.startsWith("//")) return () => call("open_local", { path: decodePath(path) });
  return undefined;
}

/**
 * Inline code. It links to a file if the run has created one of that name, or if it is the path of an existing file.
 */
function Name({ text }: { text: string }) {
  const path = useContext(MadeFiles)(text);
  const name = <code>{text}</code>;
  return path ? <FileLink path={path}>{name}</FileLink> : <WholePath path={text}>{name}</WholePath>;
}

function Link({ href, children }: { href: string; children: ReactNode }) {
  const made = useContext(MadeFiles)(decodePath(href));
  if (href.startsWith("#/")) return <a href={href}>{children}</a>; // a page of this app
  const open = made ? async () => openFile(made) : opener(href);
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
      <InsideLink value>{children}</InsideLink>
    </a>
  );
}

/** Returns the address of a `mailto:` link. It is shown as text, since no mail program can be opened from here. */
const recipientOf = (href: string) => decodePath(/^mailto:([^?]+)/i.exec(href)?.[1] ?? "");

const drawText = (text: string) =>
  piecesOf(text).map((piece, index) =>
    index % 2 ? (
      <WholePath key={index} path={piece}>
        {piece}
      </WholePath>
    ) : (
      <Ways key={index} text={piece} />
    ),
  );

function inline(tokens: Token[] = []): ReactNode[] {
  return tokens.map((token, index) => <Fragment key={index}>{drawInline(token)}</Fragment>);
}

function drawInline(token: Token): ReactNode {
  switch (token.type) {
    case "strong":
      return <strong>{inline(token.tokens)}</strong>;
    case "em":
      return <em>{inline(token.tokens)}</em>;
    case "del":
      return <del>{inline(token.tokens)}</del>;
    case "codespan":
      return <Name text={token.text} />;
    case "br":
      return <br />;
    case "checkbox":
      return <Step label={(token as Tokens.Generic).label} done={token.checked} />;
    case "raised":
      return <sup>{token.text}</sup>;
    case "formula":
      return drawFormula(token as FormulaToken);
    case "link": {
      const text = inline(token.tokens);
      const recipient = recipientOf(token.href);
      if (!recipient) return <Link href={token.href}>{text}</Link>;
      return token.text === recipient ? text : [...text, ` (${recipient})`];
    }
    case "image":
      return <Link href={token.href}>{token.text || token.href}</Link>;
    default:
      if ("tokens" in token && token.tokens) return inline(token.tokens);
      return drawText(decode("text" in token ? String(token.text) : token.raw));
  }
}

/** Cells with more characters than this contain sentences, not names or numbers. */
const sentence = 20;

interface LineProps {
  cells: Tokens.TableCell[];
  tag: "th" | "td";
}

/** Memoized, so that a table that streams in doesn't render its existing rows again. */
const Line = memo(
  ({ cells, tag }: LineProps) => (
    <tr>
      {cells.map(({ text, align, tokens }, index) => {
        const look = { style: { textAlign: align ?? undefined }, "data-sentence": text.length > sentence || undefined };
        // An empty corner cell is not a heading.
        return createElement(text ? tag : "td", { key: index, ...look }, ...inline(tokens));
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

function drawTable({ header, rows }: Tokens.Table) {
  return (
    <div className={css.table} tabIndex={0}>
      <table dir="auto">
        <thead>
          <Line cells={header} tag="th" />
        </thead>
        <tbody>
          {rows.map((row, index) => (
            <Line key={index} cells={row} tag="td" />
          ))}
        </tbody>
      </table>
    </div>
  );
}

function Step({ label, done }: { label: string; done: boolean }) {
  const tick = useContext(OnTick);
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
  ({ item, growing }: { item: Tokens.ListItem; growing: boolean }) => (
    <li dir="auto" value={item.value} data-task={item.task || undefined}>
      {item.tokens.map((token, at) => (
        <Fragment key={at}>
          {token.type === "text" || token.type === "checkbox" ? drawInline(token) : drawBlock(token, growing)}
        </Fragment>
      ))}
    </li>
  ),
  (before, after) =>
    before.item.raw === after.item.raw &&
    before.item.value === after.item.value &&
    before.item.loose === after.item.loose &&
    before.growing === after.growing,
);

function drawList({ ordered, start, items }: Tokens.List, growing: boolean) {
  const entries = items.map((item, index) => (
    <Item key={index} item={item} growing={growing && index === items.length - 1} />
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
  const level = Math.min(6, depth + useContext(HeadingsAbove));
  return createElement(`h${level}`, { "data-depth": depth, dir: "auto" }, children);
}

function drawBlock(token: Token, growing: boolean): ReactNode {
  switch (token.type) {
    case "heading":
      return <Heading depth={token.depth}>{inline(token.tokens)}</Heading>;
    case "code":
      return (
        drawAnswerBlock(token.lang, token.text, growing) ?? (
          <Code
            text={token.text}
            language={token.lang?.split(/[\s:{]/)[0]}
            growing={growing}
            whole={(token as Tokens.Generic).whole}
          />
        )
      );
    case "blockquote":
      return (
        <blockquote dir="auto">
          {token.tokens?.map((inner, index) => (
            <Fragment key={index}>{drawBlock(inner, growing)}</Fragment>
          ))}
        </blockquote>
      );
    case "list":
      return drawList(token as Tokens.List, growing);
    case "table":
      return drawTable(token as Tokens.Table);
    case "formula":
      return <p>{drawFormula(token as FormulaToken)}</p>;
    case "hr":
      return <hr />;
    case "space":
    case "def":
      return null;
    case "html":
      return <p dir="auto">{token.text.trim()}</p>;
    default:
      return <p dir="auto">{"tokens" in token && token.tokens ? inline(token.tokens) : decode(token.raw)}</p>;
  }
}

const DrawnBlock = memo(
  ({ token, growing }: { token: Token; growing: boolean }) => drawBlock(token, growing),
  (before, after) => before.token.raw === after.token.raw && before.growing === after.growing,
);

const stretchLength = 24;

interface StretchProps {
  blocks: Block[];
  growing: boolean;
}

/** A group of blocks. New text in a long answer only renders the last group again. */
const Stretch = memo(
  ({ blocks, growing }: StretchProps) => (
    <div className={css.stretch}>
      {blocks.map(({ token, start }, index) => (
        <DrawnBlock key={start} token={token} growing={growing && index === blocks.length - 1} />
      ))}
    </div>
  ),
  // Blocks are only replaced at the end.
  (before, after) =>
    before.growing === after.growing &&
    before.blocks.length === after.blocks.length &&
    before.blocks.at(-1) === after.blocks.at(-1),
);

export default function FormattedText({ text, growing = false, typed, judged }: MarkdownProps) {
  const read = useRef<ReadText & { growing: boolean; judged?: boolean }>(undefined);
  const known = read.current;
  // Link definitions may come at the end of the text, so it is parsed again when complete.
  const isWhole = known?.growing && !growing && Object.keys(known.links).length > 0;
  if (known?.text !== text || known.judged !== judged || isWhole) {
    const found = judged ? readWhole(text) : readBlocks(text, growing ? known : undefined, typed);
    read.current = { ...found, growing, judged };
  }
  const { blocks, links } = read.current!;
  const names = growing ? "" : Object.keys(links).join(); // changed definitions change where links lead
  const stretches = [];
  for (let from = 0; from < blocks.length; from += stretchLength) {
    const last = from + stretchLength >= blocks.length;
    stretches.push(
      <Stretch key={`${names} ${from}`} blocks={blocks.slice(from, from + stretchLength)} growing={growing && last} />,
    );
  }
  return stretches;
}
