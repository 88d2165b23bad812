import type { ReactNode } from "react";
import css from "./Badge.module.css";

interface Props {
  children: ReactNode;
  tone?: "plain" | "you" | "agent" | "good" | "warn" | "bad";
  /** Shows a dot in front, for a state that can change by itself. */
  dot?: boolean;
}

export function Badge({ children, tone = "plain", dot }: Props) {
  return (
    <span className={css.badge} data-tone={tone} data-dot={dot || undefined}>
      {children}
    </span>
  );
}
