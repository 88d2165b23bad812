import { type ReactNode, memo, useEffect, useState } from "react";
import type { ActivityEntry } from "../bridge/records";
import { Symbol } from "../design/Symbol";
import { counted, t } from "../texts";
import css from "./Activity.module.css";
import { Badge } from "./Badge";
import { Button } from "./Button";
import { Markdown } from "./Markdown";
import { tell } from "./Told";
import { ofThisTry, readStep } from "./steps";

const shownAtOnce = 60;

function Words({ entry }: { entry: ActivityEntry }) {
  const { doing, subject, exact } = readStep(entry);
  return (
    <span className={css.words} title={entry.text}>
      {doing && `${doing} `}
      {exact ? <code>{subject}</code> : subject}
    </span>
  );
}

/** Badge for a step that failed. */
const Outcome = ({ entry }: { entry: ActivityEntry }) => entry.failed && <Badge>{t("Failed", "Nepovedlo se")}</Badge>;

/** ANSI escape sequences for terminals, such as colors. */
const orders = /\x1b\[[0-9;?]*[A-Za-z]/g;

/** A command with its output, which is collapsed at first. */
export function Command({
  printed,
  onOpen,
  children,
}: {
  printed: string;
  onOpen?: (open: boolean) => void;
  children: ReactNode;
}) {
  return (
    <details className={css.command} onToggle={(event) => onOpen?.(event.currentTarget.open)}>
      <summary>{children}</summary>
      <pre tabIndex={0}>{printed.replace(orders, "")}</pre>
    </details>
  );
}

const StepLine = memo(function StepLine({ entry }: { entry: ActivityEntry }) {
  const { icon: Icon, subject } = readStep(entry);
  return (
    <li data-said={entry.kind === "say" || undefined}>
      <Icon aria-hidden />
      {entry.kind === "say" ? (
        <Markdown text={subject} />
      ) : entry.printed ? (
        <Command printed={entry.printed}>
          <Words entry={entry} />
          <Outcome entry={entry} />
        </Command>
      ) : (
        <>
          <Words entry={entry} />
          <Outcome entry={entry} />
        </>
      )}
    </li>
  );
});

/** The steps of an agent as a timeline, one line each. */
export function Activity({ entries, working }: { entries: readonly ActivityEntry[]; working?: boolean }) {
  const [all, setAll] = useState(false);
  const hidden = all ? 0 : Math.max(0, entries.length - shownAtOnce);
  return (
    <div className={css.activity}>
      {hidden > 0 && (
        <Button size="small" tone="quiet" onPress={() => setAll(true)}>
          {counted(
            hidden,
            ["Show {0} earlier step", "Show {0} earlier steps"],
            ["Zobrazit {0} dřívější krok", "Zobrazit {0} dřívější kroky", "Zobrazit {0} dřívějších kroků"],
          )}
        </Button>
      )}
      <ol className={css.steps} data-working={working || undefined}>
        {entries.slice(hidden).map((entry, index) => (
          <StepLine key={hidden + index} entry={entry} />
        ))}
      </ol>
    </div>
  );
}

interface Doing {
  entries: readonly ActivityEntry[];
  name?: string;
  /** The answer has begun to stream. */
  writing?: boolean;
}

/** Shows in one line what a running agent is doing. */
export function DoingNow({ entries, name, writing }: Doing) {
  const done = ofThisTry(entries);
  const step = done.findLastIndex(({ kind }) => kind !== "say");
  const speaks = done.slice(Math.max(step, 0)).some(({ over }) => over);
  const latest = speaks
    ? undefined
    : done.findLast(
        ({ kind }, at) => kind !== "say" && (!["wait", "retry", "background"].includes(kind) || at === done.length - 1),
      );
  // Announces a series of retries to screen readers only once, at the second one: the first usually succeeds, and
  // announcing each would drown everything else.
  const struggles = latest?.kind === "retry" && (latest.number ?? 1) > 1;
  useEffect(() => {
    if (struggles) tell(readStep(latest).subject);
  }, [struggles]);
  const thought = () => (name ? t("{0} is thinking…", "{0} přemýšlí…", name) : t("Thinking…", "Přemýšlí…"));
  return (
    <div className={css.now} role="status">
      <Symbol size={18} working />
      {latest ? <Words entry={latest} /> : speaks || writing ? t("Writing the answer…", "Píše odpověď…") : thought()}
    </div>
  );
}
