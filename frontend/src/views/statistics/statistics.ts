import { call } from "../../bridge/call";
import type { Column } from "../../components/Charts";
import { counted, formatNumber, t } from "../../texts";
import { formatDay } from "./dates";

export interface Count {
  name: string;
  runs: number;
  failed: number;
  tokens: number;
}

interface Day {
  day: string;
  done: number;
  failed: number;
  tokens: number;
  saved: number;
}

export interface Statistics {
  days: Day[];
  agents: Count[];
  projects: Count[];
  /** The models that answered, even if the user left the choice to the account. */
  actualModels: Count[];
  accounts: Count[];
  hours: number[];
  weekdays: number[];
  totals: { runs: number; failed: number; tokens: number; activeDays: number; avgSeconds: number };
  previous: { runs: number; failed: number; tokens: number };
  longest: { seconds: number; title: string; agent: string }[];
  savings: {
    tokens: number;
    runs: number;
    used: number;
    uncounted: number;
    models: { name: string; runs: number; used: number; saved: number }[];
  };
}

export interface UsageRow {
  accountId: string;
  model: string;
  cacheIncludedInInput: boolean | null;
  runs: number;
  unknownRuns: number;
  inputTokens: number | null;
  outputTokens: number | null;
  cacheReadTokens: number | null;
  cacheWriteTokens: number | null;
}

export interface Usage {
  rows: UsageRow[];
  automatic: { kind: "summaries" | "reviews" | "colleagues"; runs: number; totalTokens: number }[];
}

declare module "../../bridge/commands" {
  interface Results {
    stats_action: Statistics;
    usage_report: Usage;
  }
}

export function readUsage(days: number): Promise<Usage> {
  const since = new Date();
  since.setHours(0, 0, 0, 0);
  since.setDate(since.getDate() - days + 1);
  return call("usage_report", { since: Math.floor(since.getTime() / 1000) });
}

/** Formats a number as "1.2M", since only the magnitude of long ones matters. */
export const formatTokens = (count: number) => formatNumber(count, { notation: "compact", maximumFractionDigits: 1 });

export const runsInWords = (count: number) =>
  counted(count, ["{0} run", "{0} runs"], ["{0} běh", "{0} běhy", "{0} běhů"]);

const daysColumn = (days: Day[], what: "runs" | "tokens"): Column => {
  const sum = (member: "done" | "failed" | "tokens") => days.reduce((all, day) => all + day[member], 0);
  const [first, last] = [days[0]!.day, days.at(-1)!.day];
  const when = first === last ? formatDay(first) : `${formatDay(first)} – ${formatDay(last)}`;
  const failed = sum("failed");
  const words =
    what === "tokens"
      ? t("{0}: {1} tokens", "{0}: {1} tokenů", when, formatNumber(sum("tokens")))
      : failed
        ? t("{0}: {1} done, {2} failed", "{0}: {1} hotovo, {2} se nepovedlo", when, sum("done"), failed)
        : t("{0}: {1} done", "{0}: {1} hotovo", when, sum("done"));
  return {
    key: first,
    words,
    values: what === "tokens" ? { agent: sum("tokens") } : { agent: sum("done"), bad: failed },
  };
};

/** Returns a column for each day, or for each week if there are more than 60 days. */
export function columnsOf(days: Day[], what: "runs" | "tokens"): Column[] {
  const daysPerColumn = days.length > 60 ? 7 : 1;
  const columns: Column[] = [];
  for (let end = days.length; end > 0; end -= daysPerColumn)
    columns.unshift(daysColumn(days.slice(Math.max(0, end - daysPerColumn), end), what));
  // There is room for about six dates below the columns.
  const labelInterval = Math.ceil(columns.length / 6);
  return columns.map((column, index) =>
    columns.length <= 7 || (columns.length - 1 - index) % labelInterval === 0
      ? { ...column, mark: formatDay(column.key) }
      : column,
  );
}
