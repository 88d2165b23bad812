import { formatNumber } from "../texts";

interface LimitWindow {
  usedPercent: number | null;
  windowDurationMins: number | null;
  resetsAt: number | null;
}

export interface Limit {
  id?: string | null;
  name?: string | null;
  primary?: LimitWindow | null;
  secondary?: LimitWindow | null;
}

/** How much of an account's limit is used. */
export interface Gauge {
  label: string;
  percent: number;
  /** When the limit resets. */
  resetsAt?: number;
}

/** Formats the period of a limit, such as "5 hours" or "7 days". Limits without a period are amounts of money. */
function formatPeriod(minutes: number): string {
  const unit = minutes % 1440 === 0 ? "day" : "hour";
  return formatNumber(minutes / (unit === "day" ? 1440 : 60), { style: "unit", unit, unitDisplay: "long" });
}

export function gaugesOf(limits: Limit[], now: number): Gauge[] {
  return limits.flatMap(({ name, primary, secondary }) =>
    [primary, secondary].flatMap((window) => {
      if (typeof window?.usedPercent !== "number") return [];
      const { usedPercent, windowDurationMins: minutes, resetsAt } = window;
      const label = [limits.length > 1 && name, minutes && formatPeriod(minutes)].filter(Boolean).join(" · ");
      // A limit whose reset time has passed counts as unused, even if nothing newer was reported.
      const isOver = resetsAt !== null && resetsAt <= now;
      return [{ label, percent: isOver ? 0 : usedPercent, resetsAt: isOver ? undefined : (resetsAt ?? undefined) }];
    }),
  );
}
