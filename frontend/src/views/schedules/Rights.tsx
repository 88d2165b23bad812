import type { Agent } from "../../bridge/records";
import { useWorkspace } from "../../bridge/workspace";
import { t } from "../../texts";
import { knownOf, rightOf } from "../agents/rights";
import css from "./schedules.module.css";

/** What the agent may do when it starts by itself; whoever saves that accepts it. */
export function Rights({ agent, startsAlone }: { agent: Agent | undefined; startsAlone: boolean }) {
  const known = useWorkspace(knownOf);
  if (!agent) return null;
  const { label, hint } = rightOf(agent, known);
  return (
    <p className={css.rights}>
      <strong>{`${agent.name}: ${label}`}</strong>
      {hint}{" "}
      {!startsAlone
        ? t("You approve every start.", "Každý start schvalujete.")
        : agent.permission === "ask"
          ? t("It starts without you and then waits for your answers.", "Začne bez vás a pak čeká na vaše odpovědi.")
          : t(
              "It starts without asking, until you change what it's allowed to do.",
              "Začíná bez ptaní, dokud nezměníte, co smí.",
            )}
    </p>
  );
}
