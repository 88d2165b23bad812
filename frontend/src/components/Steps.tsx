import { Check } from "lucide-react";
import type { ReactNode } from "react";
import { t } from "../texts";
import css from "./Steps.module.css";

export interface Step {
  title: ReactNode;
  /** For steps that the user takes one by one. Only the current one shows its content. */
  state?: "done" | "now" | "ahead";
  content?: ReactNode;
  /** Reopens a completed step. */
  onOpen?: () => void;
}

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
