import { FileDiff, TriangleAlert } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import type { Task } from "../bridge/records";
import { useAnswer } from "../bridge/useAnswer";
import { useWholeRun } from "../bridge/wholeRuns";
import { workspaceCall } from "../bridge/workspace";
import { counted, t } from "../texts";
import { Button } from "./Button";
import { Checked } from "./Checked";
import { Decisions, stateOf } from "./Decisions";
import { Diff } from "./Diff";
import { FileChip } from "./FileChip";
import { Problem } from "./Page";
import { Working } from "./Progress";
import css from "./RunChanges.module.css";
import { madeFiles, openFile, showFile } from "./madeFiles";

/** Loads the diff only when it is opened, because it can be large. */
function Differences({ task: { id, reverted }, onShown }: { task: Task; onShown: () => void }) {
  const whole = useAnswer(() => workspaceCall("task", { id }), [id, reverted]);
  const isThere = whole.value !== undefined;
  useEffect(() => {
    if (isThere) onShown();
  }, [isThere]);
  if (whole.problem !== undefined) return <Problem problem={whole.problem} onRetry={whole.reload} />;
  if (!whole.value) return <Working small label={t("Reading the changes…", "Načítají se změny…")} />;
  const { diff, changes, pendingMerge, sandbox, workingFolderCanonical } = whole.value;
  return (
    <>
      <PutBack task={whole.value} />
      <Diff
        text={diff ?? ""}
        changes={changes}
        folder={(pendingMerge ? sandbox : workingFolderCanonical) ?? undefined}
      />
      <NotCovered coverage={whole.value.checkpointCoverage} />
    </>
  );
}

/** Lists files that undo doesn't restore. */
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

const firstOf = (paths: readonly string[]) =>
  paths.length > 5 ? `${paths.slice(0, 5).join(", ")} … +${paths.length - 5}` : paths.join(", ");

/**
 * Lists databases, keys and similar files that the run has changed. Restore points don't include them, so they can't be
 * undone.
 */
function BeyondUndo({ files = [] }: { files: Task["beyondUndo"] }) {
  const named = (wanted: string) => firstOf(files.filter(({ status }) => status === wanted).map(({ path }) => path));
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

/** Lists changed files outside the folder. They are missing in the list of changes and can't be undone. */
const Outside = ({ files = [] }: { files: Task["changedOutside"] }) =>
  files.length > 0 && (
    <p className={css.notCovered}>
      {t("Also changed outside this folder: {0}", "Změněno i mimo tuto složku: {0}", firstOf(files))}
    </p>
  );

const inView = 6;

/** The files that a run has changed, with their diff and the buttons to keep or undo them. */
export function RunChanges({ task: known }: { task: Task }) {
  const [open, setOpen] = useState(false);
  const section = useRef<HTMLElement>(null);
  // Scrolls to the opened diff, which would otherwise be below the visible area.
  const show = () => section.current?.scrollIntoView({ block: "nearest" });
  const [all, setAll] = useState(false);
  const count = known.changeCount ?? known.changes?.length ?? 0;
  const task = useWholeRun(known, all);
  if (task.changesError)
    return (
      <section className={css.changes}>
        <Problem problem={task.changesError} />
        <span className={css.ways}>
          <Decisions task={task} />
        </span>
      </section>
    );
  if (count === 0)
    return task.checks || task.beyondUndo || task.changedOutside ? (
      <section className={css.changes}>
        <BeyondUndo files={task.beyondUndo} />
        <Outside files={task.changedOutside} />
        <Checked task={known} />
      </section>
    ) : null;
  const note = stateOf(task);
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
      <Outside files={task.changedOutside} />
      <Checked task={known} />
      {open && <Differences task={task} onShown={show} />}
    </section>
  );
}
