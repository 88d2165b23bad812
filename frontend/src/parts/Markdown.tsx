import { Suspense, createContext, useMemo } from "react";
import { languageOf } from "../texts/languageOf";
import css from "./Markdown.module.css";
import { later } from "./later";

const Formatted = later(() => import("./FormattedText"));
// Fetched once the first page stands, so that no answer is seen with the signs of its format.
setTimeout(() => void Formatted.fetch().catch(() => undefined), 500);

/** How many levels of headings stand above a text: in a chat the page's title and the message's. */
export const HeadingsAbove = createContext(2);

/** What happens when the person ticks a step in a text. Elsewhere steps are only shown. */
export const OnTick = createContext<((step: HTMLInputElement) => void) | undefined>(undefined);

export interface MarkdownProps {
  text: string;
  /** For what is described by it. */
  id?: string;
  /** More text will come. Finished blocks are not drawn again meanwhile. */
  growing?: boolean;
  /** Every line break counts, as in what people type. */
  typed?: boolean;
  /** The person says yes to it: what its format would hide stands in sight. */
  judged?: boolean;
}

/** Formatted text from an agent or a person. Raw HTML in it is shown as text. */
export function Markdown({ id, ...props }: MarkdownProps) {
  const beginning = props.text.slice(0, 600);
  const language = useMemo(() => languageOf(beginning), [beginning]);
  return (
    <div id={id} lang={language} className={css.text} data-wide data-growing={props.growing || undefined}>
      <Suspense fallback={<p className={css.plain}>{props.text.replace(/```tavrel-[^]*?```/g, "")}</p>}>
        <Formatted {...props} />
      </Suspense>
    </div>
  );
}
