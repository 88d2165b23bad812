import { Undo2 } from "lucide-react";
import { useRef, useState } from "react";
import type { Task } from "../bridge/records";
import { answererName, mergeRun, revertRun } from "../bridge/runs";
import { type LaterChanges, workspace, workspaceCall } from "../bridge/workspace";
import { counted, t } from "../texts";
import { ClickGuard, useClickGuard } from "./QuestionCard";
import { Button } from "./Button";
import { Dialog } from "./Dialog";
import css from "./RunChanges.module.css";
import { announce } from "./Announcer";

/** Returns the state of a run's changes as a sentence, undefined if nothing was decided yet. */
export function describeChangeState({
  pendingMerge,
  merged,
  discarded,
  reverted,
  revertedFiles,
}: Task): string | undefined {
  if (pendingMerge)
    return [
      t("These changes are in a copy, waiting for your review.", "Tyto změny jsou v kopii a čekají na vaše posouzení."),
      t("Until you apply them, new work begins without them.", "Dokud je nepřevezmete, nová práce začíná bez nich."),
    ].join(" ");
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

/** Announces the state of the changes to screen readers. */
const announceChangeState = (id: string) =>
  announce(
    describeChangeState(workspace.get().tasks[id]!) ??
      t("These changes are in your folder.", "Tyto změny jsou ve vaší složce."),
  );

/** Reverts the changes of a run, or restores them. */
async function toggleReverted({ id, reverted = false }: Task) {
  await revertRun(id, reverted);
  announceChangeState(id);
}

/** Returns the agent that changed the file after this run, according to the known runs. */
function changedBy(path: string, task: Task): string | undefined {
  const { tasks, agents, accounts } = workspace.get();
  const other = Object.values(tasks).find(
    (one) =>
      one.id !== task.id &&
      !one.pendingMerge && // its changes are still in a copy
      !one.discarded &&
      one.projectId === task.projectId &&
      (one.finishedAt ?? 0) >= (task.finishedAt ?? 0) &&
      one.changes?.some((change) => change.path === path),
  );
  if (!other) return undefined;
  return answererName(
    agents.find(({ id }) => id === other.agentId),
    accounts.find(({ id }) => id === other.accountId),
  );
}

/** Confirmation before later changes are reverted as well. Lists those files. */
function LaterChangesDialog({ task, found, onClose }: { task: Task; found: LaterChanges; onClose: () => void }) {
  const [isRestoring] = useState(task.reverted); // the run changes before the dialog closes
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
        t("You can reverse this afterwards.", "Potom to můžete vzít zpět."),
      ].join(" ")}
      onClose={onClose}
      footer={
        <>
          <Button onPress={onClose}>{t("Cancel", "Zrušit")}</Button>
          <Button tone="danger" onPress={() => toggleReverted(task).then(onClose)}>
            {isRestoring ? t("Bring them back", "Vrátit změny") : t("Undo", "Vrátit zpět")}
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

function MergeButtons({ id }: { id: string }) {
  const buttons = useRef<HTMLSpanElement>(null);
  const clickGuard = useClickGuard(buttons);
  const decide = async (apply: boolean) => {
    await mergeRun(id, apply);
    announceChangeState(id);
  };
  return (
    <span ref={buttons} className={css.buttons} {...clickGuard}>
      <Button size="small" tone="main" onPress={() => decide(true)}>
        {t("Apply", "Převzít")}
      </Button>
      <Button size="small" onPress={() => decide(false)}>
        {t("Discard", "Zahodit")}
      </Button>
    </span>
  );
}

/** Buttons to apply or discard the changes of a run, or to undo them. */
export function ChangeActions({ task }: { task: Task }) {
  if (task.pendingMerge) return <MergeButtons id={task.id} />;
  const wasNeverApplied = task.isolated && !task.merged; // the folder has none of the changes
  if (!task.checkpoint || task.discarded || wasNeverApplied) return null;
  return <UndoButton task={task} />;
}

function UndoButton({ task }: { task: Task }) {
  const [found, setFound] = useState<LaterChanges>();
  const press = async () => {
    const later = await workspaceCall("previewRevert", { id: task.id, undo: task.reverted === true });
    if (later.count > 0) setFound(later);
    else await toggleReverted(task);
  };
  return (
    <>
      {/* The key makes it a new button after each change: a double click must not take back what it has just done. */}
      <ClickGuard key={task.reverted ? "back" : "undo"}>
        <Button
          size="small"
          icon={Undo2}
          title={
            task.reverted
              ? undefined
              : task.teamRunId
                ? t(
                    "Undoes everything that the team has changed, and later changes, too. You can bring them back.",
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
      </ClickGuard>
      {found && <LaterChangesDialog task={task} found={found} onClose={() => setFound(undefined)} />}
    </>
  );
}
