import type { ReactNode } from "react";
import { BrandSymbol } from "../design/BrandSymbol";
import css from "./Progress.module.css";

/** Activity indicator for work of unknown duration. Appears after a short delay. */
export function BusyIndicator({ label, small }: { label: ReactNode; small?: boolean }) {
  return (
    <div role="status" className={css.working} data-small={small || undefined}>
      <BrandSymbol size={small ? 18 : 44} working />
      <span>{label}</span>
    </div>
  );
}

/** Progress bar. `value` is from 0 to 1; without it, the bar is indeterminate. */
export function Progress({ label, value }: { label: string; value?: number }) {
  const percent = value === undefined ? undefined : Math.round(value * 100);
  return (
    <div
      role="progressbar"
      aria-label={label}
      aria-valuenow={percent}
      aria-valuemin={0}
      aria-valuemax={100}
      className={css.bar}
      data-open={value === undefined || undefined}
    >
      <i style={{ width: percent === undefined ? undefined : `${percent}%` }} />
    </div>
  );
}
