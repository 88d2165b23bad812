import { call } from "../bridge/call";
import type { StartupObstacle } from "../bridge/commands";
import { useAsync } from "../bridge/useAsync";
import { EmptyState } from "../components/EmptyState";
import { t } from "../texts";
import { explain } from "../texts/problems";
import css from "./Frame.module.css";

/** Returns a title and advice for the user. Undefined if nothing is known beyond the back end's own message. */
function describe({ kind, folder }: StartupObstacle): { title: string; text: string } | undefined {
  switch (kind) {
    case "open":
      return {
        title: t("Tavrel is already open", "Tavrel už je otevřený"),
        text: t(
          "But it isn't responding. Give it a moment, or end it in your system monitor, then start Tavrel again.",
          "Ale neodpovídá. Chvíli počkejte, nebo ho ukončete v seznamu spuštěných programů, a pak Tavrel spusťte znovu.",
        ),
      };
    case "read-only":
      return {
        title: t("This disk is read-only", "Na tento disk se nedá zapisovat"),
        text: t(
          "Your workspace is in {0}, on a disk that is read-only at the moment. Make it writable, then start Tavrel again.",
          "Váš pracovní prostor je ve složce {0} na disku, ze kterého se teď dá jen číst. Povolte na něj zápis a spusťte Tavrel znovu.",
          folder,
        ),
      };
    case "not-yours":
      return {
        title: t("This folder belongs to another user", "Tato složka patří jinému uživateli"),
        text: t(
          "You don't have permission to write to {0}, where your workspace is. This can happen if Tavrel was once started as administrator. Make yourself the owner of the folder and everything in it, then start Tavrel again.",
          "Do složky {0}, kde je váš pracovní prostor, nesmíte zapisovat. Stává se to, když byl Tavrel někdy spuštěn jako správce. Nastavte se jako vlastník složky i všeho v ní a spusťte Tavrel znovu.",
          folder,
        ),
      };
    case "other":
      return undefined;
  }
}

/** Shown instead of the workspace if its lock can't be taken. Explains why, and what to do. */
export function WorkspaceLockProblem({ error }: { error: string | null }) {
  const obstacle = useAsync(() => call("startup_obstacle"), []);
  if (obstacle.value === undefined && obstacle.problem === undefined) return null;
  const found = obstacle.value && describe(obstacle.value);
  return (
    <main className={css.frame}>
      <div className={css.whole}>
        <EmptyState title={found?.title ?? t("Tavrel is already open", "Tavrel už je otevřený")}>
          {found?.text ?? explain(error)}
        </EmptyState>
      </div>
    </main>
  );
}
