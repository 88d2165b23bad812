import { CircleAlert } from "lucide-react";
import { type ReactNode, useEffect, useId, useRef } from "react";
import { announceInWindow } from "../bridge/call";
import { t } from "../texts";
import { explain } from "../texts/problems";
import { Button } from "./Button";
import { HasHeadingContext } from "./EmptyState";
import css from "./Page.module.css";
import { TextWithPageLinks } from "./TextWithPageLinks";

interface PageProps {
  title: string;
  lead?: ReactNode;
  actions?: ReactNode;
  /** Uses the full width instead of a readable column. */
  wide?: boolean;
  children: ReactNode;
}

/** A page that scrolls as a whole, with its heading. */
export function Page({ title, lead, actions, wide, children }: PageProps) {
  return (
    <div className={css.page}>
      <div className={css.column} data-wide={wide || undefined}>
        <header className={css.header}>
          <div>
            <h1 className="two-lines">{title}</h1>
            {lead && <p>{lead}</p>}
          </div>
          {actions && <div className={css.actions}>{actions}</div>}
        </header>
        <HasHeadingContext value>{children}</HasHeadingContext>
      </div>
    </div>
  );
}

export function Section({
  title,
  lead,
  actions,
  children,
}: {
  title: string;
  lead?: ReactNode;
  actions?: ReactNode;
  children: ReactNode;
}) {
  return (
    <section className={css.section}>
      <header className={css.header}>
        <div>
          <h2 className="two-lines">{title}</h2>
          {lead && <p>{lead}</p>}
        </div>
        {actions && <div className={css.actions}>{actions}</div>}
      </header>
      {children}
    </section>
  );
}

/** A raised box for related items, separated by lines. */
export function Card({ children }: { children: ReactNode }) {
  return <div className={css.card}>{children}</div>;
}

/** A row of a card: a title, and controls for it. */
export function CardRow({
  title,
  detail,
  leading,
  children,
}: {
  title: ReactNode;
  detail?: ReactNode;
  leading?: ReactNode;
  children?: ReactNode;
}) {
  const id = useId();
  return (
    <div className={css.entry} role="group" aria-labelledby={id}>
      {leading}
      <div>
        <strong id={id}>{title}</strong>
        {detail && <p>{detail}</p>}
      </div>
      {children && <div className={css.actions}>{children}</div>}
    </div>
  );
}

/** After a form was submitted, focuses the rejected field if there is only one. */
function focusRejectedField(message: HTMLElement) {
  const form = message.closest("form");
  if (!form?.contains(document.activeElement) || !document.activeElement!.matches("button")) return;
  const fields = form.querySelectorAll<HTMLElement>("textarea, input:not([type=checkbox], [type=radio])");
  if (fields.length === 1) fields[0]!.focus();
}

interface ProblemProps {
  problem: unknown;
  onRetry?: () => unknown;
  /** Label of the retry button. */
  retry?: string;
}

/** Shows an error where it happened, with a retry button if that can help. */
export function Problem({ problem, onRetry, retry }: ProblemProps) {
  const words = explain(problem);
  const frame = useRef<HTMLDivElement>(null);
  useEffect(() => {
    announceInWindow(words, frame.current!);
    focusRejectedField(frame.current!);
  }, [words]);
  return (
    <div ref={frame} role="alert" className={css.problem}>
      <CircleAlert aria-hidden />
      <p>
        <TextWithPageLinks text={words} />
      </p>
      {onRetry && (
        <Button size="small" onPress={onRetry}>
          {retry ?? t("Try again", "Zkusit znovu")}
        </Button>
      )}
    </div>
  );
}
