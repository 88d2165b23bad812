import { type ReactNode, memo, useEffect, useState } from "react";
import type { ActivityEntry } from "../bridge/records";
import { BrandSymbol } from "../design/BrandSymbol";
import { counted, t } from "../texts";
import css from "./Activity.module.css";
import { Badge } from "./Badge";
import { Button } from "./Button";
import { Markdown } from "./Markdown";
import { announce } from "./Announcer";
import { stepsOfCurrentAttempt, describeStep } from "./agentSteps";

const maxShownSteps = 60;

function StepText({ entry }: { entry: ActivityEntry }) {
  const { action, subject, isLiteral } = describeStep(entry);
  return (
    <span className={css.words} title={entry.text}>
      {action && `${action} `}
      {isLiteral ? <code>{subject}</code> : subject}
    </span>
  );
}

const FailedBadge = ({ entry }: { entry: ActivityEntry }) =>
  entry.failed && <Badge>{t("Failed", "Nepovedlo se")}</Badge>;

/** ANSI escape sequences for terminals, such as colors. */
const ansiSequences = /\x1b\[[0-9;?]*[A-Za-z]/g;

/** A command with its output, which is collapsed at first. */
export function CommandOutput({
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
      <pre tabIndex={0}>{printed.replace(ansiSequences, "")}</pre>
    </details>
  );
}

const StepLine = memo(function StepLine({ entry }: { entry: ActivityEntry }) {
  const { icon: Icon, subject } = describeStep(entry);
  return (
    <li data-said={entry.kind === "say" || undefined}>
      <Icon aria-hidden />
      {entry.kind === "say" ? (
        <Markdown text={subject} />
      ) : entry.printed ? (
        <CommandOutput printed={entry.printed}>
          <StepText entry={entry} />
          <FailedBadge entry={entry} />
        </CommandOutput>
      ) : (
        <>
          <StepText entry={entry} />
          <FailedBadge entry={entry} />
        </>
      )}
    </li>
  );
});

/** The steps of an agent as a timeline, one line each. */
export function Activity({ entries, working }: { entries: readonly ActivityEntry[]; working?: boolean }) {
  const [all, setAll] = useState(false);
  const hidden = all ? 0 : Math.max(0, entries.length - maxShownSteps);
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

interface CurrentActivityProps {
  entries: readonly ActivityEntry[];
  name?: string;
  /** The answer has begun to stream. */
  writing?: boolean;
}

/** Shows in one line what a running agent is doing. */
export function CurrentActivity({ entries, name, writing }: CurrentActivityProps) {
  const done = stepsOfCurrentAttempt(entries);
  const step = done.findLastIndex(({ kind }) => kind !== "say");
  const isWriting = done.slice(Math.max(step, 0)).some(({ over }) => over);
  const latest = isWriting
    ? undefined
    : done.findLast(
        ({ kind }, at) => kind !== "say" && (!["wait", "retry", "background"].includes(kind) || at === done.length - 1),
      );
  // Announces a series of retries to screen readers only once, at the second one: the first usually succeeds, and
  // announcing each would drown everything else.
  const isRetrying = latest?.kind === "retry" && (latest.number ?? 1) > 1;
  useEffect(() => {
    if (isRetrying) announce(describeStep(latest).subject);
  }, [isRetrying]);
  const thinking = () => (name ? t("{0} is thinking…", "{0} přemýšlí…", name) : t("Thinking…", "Přemýšlí…"));
  return (
    <div className={css.now} role="status">
      <BrandSymbol size={18} working />
      {latest ? (
        <StepText entry={latest} />
      ) : isWriting || writing ? (
        t("Writing the answer…", "Píše odpověď…")
      ) : (
        thinking()
      )}
    </div>
  );
}
