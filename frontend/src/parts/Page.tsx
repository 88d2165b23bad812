import { CircleAlert } from "lucide-react";
import type { ReactNode } from "react";
import { t } from "../texts";
import { explain } from "../texts/problems";
import { Button } from "./Button";
import css from "./Page.module.css";
import { Ways } from "./Ways";

interface PageProps {
  title: string;
  lead?: ReactNode;
  actions?: ReactNode;
  /** Uses the whole width instead of a column that is good to read. */
  wide?: boolean;
  children: ReactNode;
}

/** A view that scrolls as a whole, with its heading. */
export function Page({ title, lead, actions, wide, children }: PageProps) {
  return (
    <div className={css.page}>
      <div className={css.column} data-wide={wide || undefined}>
        <header className={css.header}>
          <div>
            <h1>{title}</h1>
            {lead && <p>{lead}</p>}
          </div>
          {actions && <div className={css.actions}>{actions}</div>}
        </header>
        {children}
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
          <h2>{title}</h2>
          {lead && <p>{lead}</p>}
        </div>
        {actions && <div className={css.actions}>{actions}</div>}
      </header>
      {children}
    </section>
  );
}

/** A raised surface for things that belong together. Its children are divided by lines. */
export function Card({ children }: { children: ReactNode }) {
  return <div className={css.card}>{children}</div>;
}

/** One line of a card: what it is, and what can be done about it. */
export function Entry({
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
  return (
    <div className={css.entry}>
      {leading}
      <div>
        <strong>{title}</strong>
        {detail && <p>{detail}</p>}
      </div>
      {children && <div className={css.actions}>{children}</div>}
    </div>
  );
}

/** A failure in its place: what happened, and another try if that can help. */
export function Problem({ problem, onRetry }: { problem: unknown; onRetry?: () => unknown }) {
  return (
    <div role="alert" className={css.problem}>
      <CircleAlert aria-hidden />
      <p>
        <Ways text={explain(problem)} />
      </p>
      {onRetry && (
        <Button size="small" onPress={onRetry}>
          {t("Try again", "Zkusit znovu")}
        </Button>
      )}
    </div>
  );
}
