import { CircleCheck, CircleX } from "lucide-react";
import { useState } from "react";
import type { Task } from "../bridge/records";
import { useWholeRun } from "../bridge/wholeRuns";
import { t } from "../texts";
import { explain } from "../texts/problems";
import { CommandOutput } from "./Activity";
import css from "./RunChanges.module.css";

function outcomeOf({ ok, code, seconds }: NonNullable<Task["checks"]>): string {
  if (ok) return t("The check passed", "Kontrola prošla");
  if (seconds === undefined) return t("The check could not start", "Kontrolu se nepodařilo spustit");
  return code == null
    ? t("The check did not finish", "Kontrola nedoběhla")
    : t("The check failed", "Kontrola neprošla");
}

/** Result of the command that checks an agent's work. The agent's own answer may claim success wrongly. */
export function CheckResult({ task: known }: { task: Task }) {
  const [open, setOpen] = useState(false);
  const { checks } = useWholeRun(known, open);
  if (!checks) return null;
  const hasEnded = checks.code != null;
  const outcome = (
    <>
      <strong>{outcomeOf(checks)}</strong>
      <code>{checks.command}</code>
    </>
  );
  return (
    <div className={css.check} data-failed={!checks.ok || undefined}>
      {checks.ok ? <CircleCheck aria-hidden /> : <CircleX aria-hidden />}
      {hasEnded && checks.output.trim() ? (
        <CommandOutput printed={checks.output} onOpen={setOpen}>
          {outcome}
        </CommandOutput>
      ) : (
        <p>
          {outcome} {!hasEnded && explain(checks.output)}
        </p>
      )}
    </div>
  );
}
