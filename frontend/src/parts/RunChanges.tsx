import { CircleCheck, CircleX, FileDiff, TriangleAlert, Undo2 } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import type { Task } from "../bridge/records";
import { answerer, mergeRun, revertRun } from "../bridge/runs";
import { useAnswer } from "../bridge/useAnswer";
import { useWholeRun } from "../bridge/wholeRuns";
import { type LaterChanges, workspace, workspaceCall } from "../bridge/workspace";
import { counted, t } from "../texts";
import { explain } from "../texts/problems";
import { Command } from "./Activity";
import { useSettled } from "./Asking";
import { Button } from "./Button";
import { Dialog } from "./Dialog";
import { Diff } from "./Diff";
import { FileChip } from "./FileChip";
import { Problem } from "./Page";
import { Working } from "./Progress";
import css from "./RunChanges.module.css";
import { tell } from "./Told";
import { madeFiles, openFile, showFile } from "./madeFiles";

/** The text of the changes is heavy, so it is fetched when somebody looks at it. */
function Differences({ task: { id, reverted }, onShown }: { task: Task; onShown?: () => void }) {
  const whole = useAnswer(() => workspaceCall("task", { id }), [id, reverted]);
  const isThere = whole.value !== undefined;
  useEffect(() => {
    if (isThere) onShown?.();
  }, [isThere]);
  if (whole.problem !== undefined) return <Problem problem={whole.problem} onRetry={whole.reload} />;
  if (!whole.value) return <Working small label={t("Reading the changes…", "Načítají se změny…")} />;
  return (
    <>
      <PutBack task={whole.value} />
      <Diff text={whole.value.diff ?? ""} />
      <NotCovered coverage={whole.value.checkpointCoverage} />
    </>
  );
}

function state({ pendingMerge, merged, discarded, reverted, revertedFiles }: Task): string | undefined {
  if (pendingMerge)
    return t(
      "These changes are in a copy, waiting for your review.",
      "Tyto změny jsou v kopii a čekají na vaše posouzení.",
    );
  if (reverted && revertedFiles)
    return counted(
      revertedFiles,
      ["{0} file is back to how it was before.", "{0} files are back to how they were before."],
      [
        "{0} soubor je zpět v původním stavu.",
        "{0} soubory jsou zpět v původním stavu.",
        "{0} souborů je zpět v původním stavu.",
      ],
    );
  if (reverted) return t("The folder is back to how it was before.", "Složka je zpět v původním stavu.");
  if (discarded) return t("You discarded these changes.", "Tyto změny jste zahodili.");
  if (merged) return t("These changes are in your folder.", "Tyto změny jsou ve vaší složce.");
  return undefined;
}

/** Says what has become of the changes. */
const tellState = (id: string) =>
  tell(state(workspace.get().tasks[id]!) ?? t("These changes are in your folder.", "Tyto změny jsou ve vaší složce."));

/** Takes the changes back, or brings them back. */
async function turnBack({ id, reverted = false }: Task) {
  await revertRun(id, reverted);
  tellState(id);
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

function PutBack({ task: { reverted, revertedNames = [], revertedFiles = 0 } }: { task: Task }) {
  if (!reverted || revertedNames.length === 0) return null;
  const names = revertedNames.slice(0, 100);
  return (
    <p className={css.notCovered}>
      {t("Put back: {0}", "Vráceno: {0}", names.join(", "))}
      {revertedFiles > names.length && ` … +${revertedFiles - names.length}`}
    </p>
  );
}

/** Databases, keys and the like are in no restore point, so the person reads what became of them. */
function BeyondUndo({ files = [] }: { files: Task["beyondUndo"] }) {
  const named = (wanted: string) => {
    const paths = files.filter(({ status }) => status === wanted).map(({ path }) => path);
    return paths.length > 5 ? `${paths.slice(0, 5).join(", ")} … +${paths.length - 5}` : paths.join(", ");
  };
  const [deleted, changed] = [named("D"), named("M")];
  if (!deleted && !changed) return null;
  return (
    <div className={css.beyondUndo} role="note">
      <TriangleAlert aria-hidden />
      <div>
        {deleted && <p>{t("Deleted, and can't be undone: {0}", "Smazáno a nelze vrátit: {0}", deleted)}</p>}
        {changed && <p>{t("Changed, and can't be undone: {0}", "Změněno a nelze vrátit: {0}", changed)}</p>}
      </div>
    </div>
  );
}

/** The agent that has changed a file since, as far as runs tell. */
function changedBy(path: string, task: Task): string | undefined {
  const { tasks, agents, accounts } = workspace.get();
  const other = Object.values(tasks).find(
    (one) =>
      one.id !== task.id &&
      one.projectId === task.projectId &&
      (one.finishedAt ?? 0) >= (task.finishedAt ?? 0) &&
      one.changes?.some((change) => change.path === path),
  );
  if (!other) return undefined;
  return answerer(
    agents.find(({ id }) => id === other.agentId),
    accounts.find(({ id }) => id === other.accountId),
  );
}

/** Putting a folder back takes along what came later; whoever did that reads it first. */
function AlsoGoesBack({ task, found, onClose }: { task: Task; found: LaterChanges; onClose: () => void }) {
  return (
    <Dialog
      title={t("Later changes are undone, too", "Zmizí i pozdější změny")}
      lead={[
        counted(
          found.count,
          [
            "{0} more file has changed since and goes back as well.",
            "{0} more files have changed since and go back as well.",
          ],
          [
            "Od té doby se změnil ještě {0} soubor a vrátí se také.",
            "Od té doby se změnily ještě {0} soubory a vrátí se také.",
            "Od té doby se změnilo ještě {0} souborů a vrátí se také.",
          ],
        ),
        t("You can take this back afterwards.", "Potom to můžete vzít zpět."),
      ].join(" ")}
      onClose={onClose}
      footer={
        <>
          <Button onPress={onClose}>{t("Cancel", "Zrušit")}</Button>
          <Button tone="danger" onPress={() => turnBack(task).then(onClose)}>
            {task.reverted ? t("Bring them back", "Vrátit změny") : t("Undo", "Vrátit zpět")}
          </Button>
        </>
      }
    >
      <ul className={css.later}>
        {found.files.map((path) => {
          const who = changedBy(path, task) ?? found.authors[path];
          return (
            <li key={path}>
              {path}
              {who && <small> · {who}</small>}
            </li>
          );
        })}
        {found.count > found.files.length && <li>… +{found.count - found.files.length}</li>}
      </ul>
    </Dialog>
  );
}

function Merge({ id }: { id: string }) {
  const ways = useRef<HTMLSpanElement>(null);
  const settled = useSettled(ways);
  const decide = async (apply: boolean) => {
    await mergeRun(id, apply);
    tellState(id);
  };
  return (
    <span ref={ways} className={css.ways} {...settled}>
      <Button size="small" tone="main" onPress={() => decide(true)}>
        {t("Apply", "Převzít")}
      </Button>
      <Button size="small" onPress={() => decide(false)}>
        {t("Discard", "Zahodit")}
      </Button>
    </span>
  );
}

function Decisions({ task }: { task: Task }) {
  if (task.pendingMerge) return <Merge id={task.id} />;
  if (!task.checkpoint || task.discarded) return null;
  return <Undo task={task} />;
}

function Undo({ task }: { task: Task }) {
  const [found, setFound] = useState<LaterChanges>();
  const press = async () => {
    const later = await workspaceCall("previewRevert", { id: task.id, undo: task.reverted === true });
    if (later.count > 0) setFound(later);
    else await turnBack(task);
  };
  return (
    <>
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
        onPress={press}
      >
        {task.reverted
          ? t("Bring them back", "Vrátit změny")
          : task.teamRunId
            ? t("Undo the team's changes", "Vrátit zpět změny týmu")
            : t("Undo", "Vrátit zpět")}
      </Button>
      {found && <AlsoGoesBack task={task} found={found} onClose={() => setFound(undefined)} />}
    </>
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
  if (count === 0)
    return task.checks || task.beyondUndo ? (
      <section className={css.changes}>
        <BeyondUndo files={task.beyondUndo} />
        <Checked task={known} />
      </section>
    ) : null;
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
      <BeyondUndo files={task.beyondUndo} />
      <Checked task={known} />
      {open && <Differences task={task} onShown={chosen ? show : undefined} />}
    </section>
  );
}
