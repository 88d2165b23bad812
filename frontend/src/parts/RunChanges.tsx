import { CircleCheck, CircleX, FileDiff, Undo2 } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import type { Task } from "../bridge/records";
import { mergeRun, revertRun } from "../bridge/runs";
import { useAnswer } from "../bridge/useAnswer";
import { useWholeRun } from "../bridge/wholeRuns";
import { workspaceCall } from "../bridge/workspace";
import { counted, t } from "../texts";
import { explain } from "../texts/problems";
import { Command } from "./Activity";
import { useSettled } from "./Asking";
import { Button } from "./Button";
import { Diff } from "./Diff";
import { FileChip } from "./FileChip";
import { Problem } from "./Page";
import { Working } from "./Progress";
import css from "./RunChanges.module.css";
import { madeFiles, openFile, showFile } from "./madeFiles";

/** The text of the changes is heavy, so it is fetched when somebody looks at it. */
function Differences({ id, onShown }: { id: string; onShown?: () => void }) {
  const whole = useAnswer(() => workspaceCall("task", { id }), [id]);
  const isThere = whole.value !== undefined;
  useEffect(() => {
    if (isThere) onShown?.();
  }, [isThere]);
  if (whole.problem !== undefined) return <Problem problem={whole.problem} onRetry={whole.reload} />;
  if (!whole.value) return <Working small label={t("Reading the changes…", "Načítají se změny…")} />;
  return (
    <>
      <Diff text={whole.value.diff ?? ""} />
      <NotCovered coverage={whole.value.checkpointCoverage} />
    </>
  );
}

function state({ pendingMerge, merged, discarded, reverted }: Task): string | undefined {
  if (pendingMerge)
    return t(
      "These changes are in a copy, waiting for your review.",
      "Tyto změny jsou v kopii a čekají na vaše posouzení.",
    );
  if (reverted) return t("The folder is back to how it was before.", "Složka je zpět v původním stavu.");
  if (discarded) return t("You discarded these changes.", "Tyto změny jste zahodili.");
  if (merged) return t("These changes are in your folder.", "Tyto změny jsou ve vaší složce.");
  return undefined;
}

/** What stays as it is when the folder is put back. */
function NotCovered({ coverage }: { coverage: Task["checkpointCoverage"] }) {
  if (!coverage) return null;
  const names = [...coverage.omitted.map(({ path }) => path), ...coverage.excluded].slice(0, 12);
  if (names.length === 0) return null;
  const more = coverage.omittedCount + coverage.excludedCount - names.length;
  return (
    <p className={css.notCovered}>
      {t("Undo won't change: {0}", "Vrácení nezmění: {0}", names.join(", "))}
      {more > 0 && ` … +${more}`}
    </p>
  );
}

function Merge({ id }: { id: string }) {
  const ways = useRef<HTMLSpanElement>(null);
  const settled = useSettled(ways);
  return (
    <span ref={ways} className={css.ways} {...settled}>
      <Button size="small" tone="main" onPress={() => mergeRun(id, true)}>
        {t("Apply", "Převzít")}
      </Button>
      <Button size="small" onPress={() => mergeRun(id, false)}>
        {t("Discard", "Zahodit")}
      </Button>
    </span>
  );
}

function Decisions({ task }: { task: Task }) {
  if (task.pendingMerge) return <Merge id={task.id} />;
  if (!task.checkpoint || task.discarded) return null;
  return (
    <Button
      size="small"
      icon={Undo2}
      title={
        task.reverted
          ? undefined
          : task.teamRunId
            ? t(
                "Takes back what the whole team has changed, and what came later. You can bring it back.",
                "Vezme zpět, co změnil celý tým, i pozdější změny. Můžete je zase obnovit.",
              )
            : t(
                "Restores the whole folder to how it was before, undoing later changes too. You can bring them back.",
                "Vrátí celou složku do předchozího stavu a zruší i pozdější změny. Můžete je zase obnovit.",
              )
      }
      onPress={() => revertRun(task.id, task.reverted === true)}
    >
      {task.reverted
        ? t("Bring them back", "Vrátit změny")
        : task.teamRunId
          ? t("Undo the team's changes", "Vrátit zpět změny týmu")
          : t("Undo", "Vrátit zpět")}
    </Button>
  );
}

function outcomeOf({ ok, code, seconds }: NonNullable<Task["checks"]>): string {
  if (ok) return t("The check passed", "Kontrola prošla");
  if (seconds === undefined) return t("The check could not start", "Kontrolu se nepodařilo spustit");
  return code == null
    ? t("The check did not finish", "Kontrola nedoběhla")
    : t("The check failed", "Kontrola neprošla");
}

/** What the command said that checks the agent's work: an answer can claim that all is well when it isn't. */
function Checked({ task: known }: { task: Task }) {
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
        <Command printed={checks.output} onOpen={setOpen}>
          {outcome}
        </Command>
      ) : (
        <p>
          {outcome} {!hasEnded && explain(checks.output)}
        </p>
      )}
    </div>
  );
}

const inView = 6;

/** The files that a run changed: what is different, and whether it stays. */
export function RunChanges({ task: known }: { task: Task }) {
  const [chosen, setOpen] = useState<boolean>();
  const open = chosen ?? known.pendingMerge === true; // whoever is asked for a yes sees what it is about
  const section = useRef<HTMLElement>(null);
  // The latest answer ends where the page does, so what opens below it would not be seen.
  const show = () => section.current?.scrollIntoView({ block: "nearest" });
  const [all, setAll] = useState(false);
  const count = known.changeCount ?? known.changes?.length ?? 0;
  const task = useWholeRun(known, all);
  if (task.changesError)
    return (
      <section className={css.changes}>
        <Problem problem={task.changesError} />
        {task.pendingMerge && (
          <span className={css.ways}>
            <Decisions task={task} />
          </span>
        )}
      </section>
    );
  if (count === 0) return task.checks ? <Checked task={known} /> : null;
  const note = state(task);
  const made = madeFiles(task);
  return (
    <section ref={section} className={css.changes} data-wide={open || undefined}>
      <header>
        <FileDiff aria-hidden />
        <div>
          <strong>
            {counted(
              count,
              ["{0} file changed", "{0} files changed"],
              ["{0} změněný soubor", "{0} změněné soubory", "{0} změněných souborů"],
            )}
          </strong>
          <p>
            {note ??
              (made.length === 0 &&
                task
                  .changes!.slice(0, 3)
                  .map(({ path }) => path.split("/").pop())
                  .join(", "))}
          </p>
        </div>
        <span className={css.ways}>
          {(task.hasDiff || task.diff) && (
            <Button size="small" aria-expanded={open} onPress={() => setOpen(!open)}>
              {open ? t("Hide", "Skrýt") : t("Review", "Prohlédnout")}
            </Button>
          )}
          <Decisions task={task} />
        </span>
      </header>
      {made.length > 0 && (
        <div className={css.files}>
          {made.slice(0, all ? undefined : inView).map(({ path }) => (
            <FileChip key={path} path={path} onOpen={() => openFile(path)} onShow={() => showFile(path)} />
          ))}
          {made.length > inView && !all && (
            <Button size="small" tone="quiet" onPress={() => setAll(true)}>
              {t("{0} more", "Dalších: {0}", made.length - inView)}
            </Button>
          )}
        </div>
      )}
      <Checked task={known} />
      {open && <Differences id={task.id} onShown={chosen ? show : undefined} />}
    </section>
  );
}
