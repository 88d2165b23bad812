import { Check, Hand } from "lucide-react";
import { useWorkspace } from "../../bridge/workspace";
import { Avatar } from "../../components/Avatar";
import { t } from "../../texts";
import type { Step, WorkflowRun } from "./workflows";
import css from "./workflows.module.css";

/** Overview of the steps: their agents, and the progress of a run. */
export function StepOverview({ steps, run }: { steps: Step[]; run?: WorkflowRun }) {
  const agents = useWorkspace(({ agents }) => agents);
  return (
    <ol className={css.track}>
      {steps.map((step, index) => {
        const agent = step.kind === "agent" ? agents.find(({ id }) => id === step.agentId) : undefined;
        const name = step.kind === "approve" ? t("You approve", "Schválíte vy") : (agent?.name ?? "?");
        const state = !run ? undefined : index < run.step ? "done" : index === run.step ? "now" : "later";
        return (
          <li key={index} data-state={state} title={name}>
            {step.kind === "approve" ? (
              <i aria-hidden>{state === "done" ? <Check /> : <Hand />}</i>
            ) : (
              <Avatar face={agent?.avatar} size={28} working={state === "now"} />
            )}
            <span className="two-lines">{name}</span>
          </li>
        );
      })}
    </ol>
  );
}
