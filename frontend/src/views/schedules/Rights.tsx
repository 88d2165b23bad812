import type { Agent } from "../../bridge/records";
import { useWorkspace } from "../../bridge/workspace";
import { t } from "../../texts";
import { selectRightsData, currentRight } from "../agents/rights";
import css from "./schedules.module.css";

interface Props {
  agent: Agent | undefined;
  startsAutomatically: boolean;
  /** The agent's rights have changed since the user accepted them. */
  changed?: boolean;
}

export const changedInWords = () =>
  t(
    "What its agent may do has changed since you allowed this. Save it to let it start without asking.",
    "Agent smí něco jiného, než když jste to povolili. Uložte rozvrh, ať zase začíná bez ptaní.",
  );

/** Tells what the agent may do when it starts without approval. The user accepts this by saving the schedule. */
export function Rights({ agent, startsAutomatically, changed }: Props) {
  const rightsData = useWorkspace(selectRightsData);
  if (!agent) return null;
  const { label, hint } = currentRight(agent, rightsData);
  return (
    <p className={css.rights}>
      <strong>{`${agent.name}: ${label}`}</strong>
      {hint}{" "}
      {!startsAutomatically
        ? t("You approve every start.", "Každý start schvalujete.")
        : changed
          ? changedInWords()
          : agent.permission === "ask"
            ? t("It starts without you and then waits for your answers.", "Začne bez vás a pak čeká na vaše odpovědi.")
            : t(
                "It starts without asking, until you change what it's allowed to do.",
                "Začíná bez ptaní, dokud nezměníte, co smí.",
              )}
    </p>
  );
}
