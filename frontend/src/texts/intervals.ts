import { formatNumber, t } from ".";

const inUnit = (value: number, unit: "minute" | "hour") =>
  formatNumber(value, { style: "unit", unit, unitDisplay: "long" });
export const hoursInWords = (hours: number) => inUnit(hours, "hour");

export function intervalInWords(minutes: number): string {
  if (minutes === 60) return t("every hour", "každou hodinu");
  const interval = minutes % 60 === 0 ? inUnit(minutes / 60, "hour") : inUnit(minutes, "minute");
  return t("every {0}", "každých {0}", interval);
}
