import { Check } from "lucide-react";
import type { PlanStep } from "../bridge/records";
import { t } from "../texts";
import css from "./Plan.module.css";

const spoken = (status: string) =>
  status === "completed"
    ? t("done", "hotovo")
    : status === "in_progress"
      ? t("under way", "probíhá")
      : t("to do", "čeká");

/** Steps that an agent has planned, with their progress. */
export function Plan({ steps }: { steps: readonly PlanStep[] }) {
  const done = steps.filter(({ status }) => status === "completed").length;
  return (
    <details className={css.plan} open={done < steps.length}>
      <summary>
        {t("Plan", "Plán")}
        <span>{t("{0} of {1}", "{0} z {1}", done, steps.length)}</span>
      </summary>
      <ol>
        {steps.map(({ text, status }, index) => (
          <li key={index} data-status={status}>
            <i aria-hidden>{status === "completed" && <Check />}</i>
            <span>
              {text}
              <span className="only-spoken"> ({spoken(status)})</span>
            </span>
          </li>
        ))}
      </ol>
    </details>
  );
}
