import type { ReactNode } from "react";
import css from "./Badge.module.css";

interface Props {
  children: ReactNode;
  tone?: "plain" | "you" | "agent" | "good" | "warn" | "bad";
  /** A dot in front: a state that may change by itself. */
  dot?: boolean;
}

export function Badge({ children, tone = "plain", dot }: Props) {
  return (
    <span className={css.badge} data-tone={tone} data-dot={dot || undefined}>
      {children}
    </span>
  );
}
