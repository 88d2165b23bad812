import { FileDiff, TriangleAlert } from "lucide-react";
import { useEffect, useRef, useState } from "react";
import type { Task } from "../bridge/records";
import { useAsync } from "../bridge/useAsync";
import { useWholeRun } from "../bridge/wholeRuns";
import { workspaceCall } from "../bridge/workspace";
import { counted, t } from "../texts";
import { Button } from "./Button";
import { CheckResult } from "./CheckResult";
import { ChangeActions, describeChangeState } from "./ChangeActions";
import { Diff } from "./Diff";
import { FileChip } from "./FileChip";
import { Problem } from "./Page";
import { BusyIndicator } from "./Progress";
import css from "./RunChanges.module.css";
import { outputFiles, openFile, revealFile } from "./outputFiles";

/** Loads the diff only when it is opened, because it can be large. */
function LoadedDiff({ task: { id, reverted }, onShown }: { task: Task; onShown: () => void }) {
  const details = useAsync(() => workspaceCall("task", { id }), [id, reverted]);
  const isThere = details.value !== undefined;
  useEffect(() => {
    if (isThere) onShown();
  }, [isThere]);
  if (details.problem !== undefined) return <Problem problem={details.problem} onRetry={details.reload} />;
  if (!details.value) return <BusyIndicator small label={t("Reading the changes…", "Načítají se změny…")} />;
  const { diff, changes, pendingMerge, sandbox, workingFolderCanonical } = details.value;
  return (
    <>
      <RestoredFiles task={details.value} />
      <Diff
        text={diff ?? ""}
        changes={changes}
        folder={(pendingMerge ? sandbox : workingFolderCanonical) ?? undefined}
      />
      <FilesBeyondUndo coverage={details.value.checkpointCoverage} />
    </>
  );
}

/** Lists files that undo doesn't restore. */
function FilesBeyondUndo({ coverage }: { coverage: Task["checkpointCoverage"] }) {
  if (!coverage) return null;
  const names = [...coverage.omitted.map(({ path }) => path), ...coverage.excluded].slice(0, 12);
  if (names.length === 0) return null;
  const more = coverage.omittedCount + coverage.excludedCount - names.length;
  return (
    <p className={css.fileNames}>
      {t("Undo won't change: {0}", "Vrácení nezmění: {0}", names.join(", "))}
      {more > 0 && ` … +${more}`}
    </p>
  );
}

function RestoredFiles({ task: { reverted, revertedNames = [], revertedFiles = 0 } }: { task: Task }) {
  if (!reverted || revertedNames.length === 0) return null;
  const names = revertedNames.slice(0, 100);
  return (
    <p className={css.fileNames}>
      {t("Put back: {0}", "Vráceno: {0}", names.join(", "))}
      {revertedFiles > names.length && ` … +${revertedFiles - names.length}`}
    </p>
  );
}

const summarizePaths = (paths: readonly string[]) =>
  paths.length > 5 ? `${paths.slice(0, 5).join(", ")} … +${paths.length - 5}` : paths.join(", ");

/**
 * Lists databases, keys and similar files that the run has changed. Restore points don't include them, so they can't be
 * undone.
 */
function IrreversibleChanges({ files = [] }: { files: Task["beyondUndo"] }) {
  const pathsWith = (letter: string) =>
    summarizePaths(files.filter(({ status }) => status === letter).map(({ path }) => path));
  const [deleted, changed] = [pathsWith("D"), pathsWith("M")];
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
const OutsideChanges = ({ files = [] }: { files: Task["changedOutside"] }) =>
  files.length > 0 && (
    <p className={css.fileNames}>
      {t("Also changed outside this folder: {0}", "Změněno i mimo tuto složku: {0}", summarizePaths(files))}
    </p>
  );

const maxShownFiles = 6;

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
        <span className={css.buttons}>
          <ChangeActions task={task} />
        </span>
      </section>
    );
  if (count === 0)
    return task.checks || task.beyondUndo || task.changedOutside ? (
      <section className={css.changes}>
        <IrreversibleChanges files={task.beyondUndo} />
        <OutsideChanges files={task.changedOutside} />
        <CheckResult task={known} />
      </section>
    ) : null;
  const note = describeChangeState(task);
  const files = outputFiles(task);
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
              (files.length === 0 &&
                task
                  .changes!.slice(0, 3)
                  .map(({ path }) => path.split("/").pop())
                  .join(", "))}
          </p>
        </div>
        <span className={css.buttons}>
          {(task.hasDiff || task.diff) && (
            <Button size="small" aria-expanded={open} onPress={() => setOpen(!open)}>
              {open ? t("Hide", "Skrýt") : t("Review", "Prohlédnout")}
            </Button>
          )}
          <ChangeActions task={task} />
        </span>
      </header>
      {files.length > 0 && (
        <div className={css.files}>
          {files.slice(0, all ? undefined : maxShownFiles).map(({ path }) => (
            <FileChip key={path} path={path} onOpen={() => openFile(path)} onShow={() => revealFile(path)} />
          ))}
          {files.length > maxShownFiles && !all && (
            <Button size="small" tone="quiet" onPress={() => setAll(true)}>
              {t("{0} more", "Dalších: {0}", files.length - maxShownFiles)}
            </Button>
          )}
        </div>
      )}
      <IrreversibleChanges files={task.beyondUndo} />
      <OutsideChanges files={task.changedOutside} />
      <CheckResult task={known} />
      {open && <LoadedDiff task={task} onShown={show} />}
    </section>
  );
}
