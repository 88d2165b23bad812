import { formatNumber } from "../texts";

interface Window {
  usedPercent: number | null;
  windowDurationMins: number | null;
  resetsAt: number | null;
}

export interface Limit {
  id?: string | null;
  name?: string | null;
  primary?: Window | null;
  secondary?: Window | null;
}

/** How much of what an account may do is used. */
export interface Gauge {
  label: string;
  percent: number;
  /** When it begins anew. */
  resetsAt?: number;
}

/** "5 hours", "7 days"; a limit without a time is an amount of money. */
function lengthOf(minutes: number): string {
  const unit = minutes % 1440 === 0 ? "day" : "hour";
  return formatNumber(minutes / (unit === "day" ? 1440 : 60), { style: "unit", unit, unitDisplay: "long" });
}

export function gaugesOf(limits: Limit[], now: number): Gauge[] {
  return limits.flatMap(({ name, primary, secondary }) =>
    [primary, secondary].flatMap((window) => {
      if (typeof window?.usedPercent !== "number") return [];
      const { usedPercent, windowDurationMins: minutes, resetsAt } = window;
      const label = [limits.length > 1 && name, minutes && lengthOf(minutes)].filter(Boolean).join(" · ");
      // Once its time has passed, it is free again, whether or not anybody has told so.
      const isOver = resetsAt !== null && resetsAt <= now;
      return [{ label, percent: isOver ? 0 : usedPercent, resetsAt: isOver ? undefined : (resetsAt ?? undefined) }];
    }),
  );
}
