import { Suspense, createContext, useMemo } from "react";
import { languageOf } from "../texts/languageOf";
import css from "./Markdown.module.css";
import { lazyWithPreload } from "./lazyWithPreload";

const Formatted = lazyWithPreload(() => import("./FormattedText"));
// Loaded in advance, shortly after the first page, so that answers never appear with Markdown signs.
setTimeout(() => void Formatted.preload().catch(() => undefined), 500);

/** Number of heading levels above a text: in a chat, those of the page and the message. */
export const HeadingLevelContext = createContext(2);

/** Called when the user ticks a checkbox in a text. Without it, checkboxes are read-only. */
export const OnTickContext = createContext<((step: HTMLInputElement) => void) | undefined>(undefined);

export interface MarkdownProps {
  text: string;
  /** For `aria-describedby`. */
  id?: string;
  /** The text is still streaming. Complete blocks are not rendered again. */
  streaming?: boolean;
  /** Keeps every line break, as in text that the user types. */
  keepLineBreaks?: boolean;
  /** The user has to approve the text: shows everything that its formatting would hide. */
  forApproval?: boolean;
}

/** Markdown from an agent or the user. Raw HTML is shown as text. */
export function Markdown({ id, ...props }: MarkdownProps) {
  const beginning = props.text.slice(0, 600);
  const language = useMemo(() => languageOf(beginning), [beginning]);
  return (
    <div id={id} lang={language} className={css.text} data-wide data-growing={props.streaming || undefined}>
      <Suspense fallback={<p className={css.plain}>{props.text.replace(/```tavrel-[^]*?```/g, "")}</p>}>
        <Formatted {...props} />
      </Suspense>
    </div>
  );
}
