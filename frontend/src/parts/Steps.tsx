import { Check } from "lucide-react";
import type { ReactNode } from "react";
import { t } from "../texts";
import css from "./Steps.module.css";

export interface Step {
  title: ReactNode;
  /** Where the person does them one by one. Only the present one shows what is in it. */
  state?: "done" | "now" | "ahead";
  content?: ReactNode;
  /** Opens one that is done once more. */
  onOpen?: () => void;
}

/** What is done one after the other. */
export function Steps({ steps }: { steps: readonly Step[] }) {
  return (
    <ol className={css.steps}>
      {steps.map(({ title, state, content, onOpen }, index) => (
        <li key={index} data-state={state} aria-current={state === "now" ? "step" : undefined}>
          {state === "done" && <Check aria-label={t("Done", "Hotovo")} />}
          {onOpen ? (
            <button type="button" onClick={onOpen}>
              {title}
            </button>
          ) : (
            <p>{title}</p>
          )}
          {state === "now" && <div>{content}</div>}
        </li>
      ))}
    </ol>
  );
}
