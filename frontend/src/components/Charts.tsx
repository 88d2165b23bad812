import type { ReactNode } from "react";
import { formatNumber } from "../texts";
import css from "./Charts.module.css";

/** Colors: `agent` for the work of agents, `bad` for failures, `you` for results for the user. */
type Tone = "agent" | "bad" | "you";

export interface Column {
  key: string;
  /** The complete value in words, for the tooltip and screen readers. */
  words: string;
  /** Label below the column. Not every column needs one. */
  mark?: string;
  /** Stacked from bottom to top. */
  values: Partial<Record<Tone, number>>;
}

const sumOf = (values: Column["values"]) => Object.values(values).reduce((sum, value) => sum + value, 0);

interface ColumnChartProps {
  label: string;
  columns: Column[];
  /** Formats the highest value, which is shown beside the chart. */
  top?: (value: number) => string;
  /** Labels for the colors, if there are several. */
  legend?: Partial<Record<Tone, string>>;
  small?: boolean;
}

/** Column chart over time. Merge days beforehand if there are more than about sixty columns. */
export function ColumnChart({ label, columns, top, legend = {}, small }: ColumnChartProps) {
  const highest = Math.max(...columns.map(({ values }) => sumOf(values)), 0);
  return (
    <figure className={css.columns} data-small={small || undefined}>
      {top && highest > 0 && (
        <figcaption aria-hidden>
          <span>{top(highest)}</span>
          {(Object.keys(legend) as Tone[]).map((tone) => (
            <span key={tone} data-tone={tone}>
              {legend[tone]}
            </span>
          ))}
        </figcaption>
      )}
      <ul role="list" aria-label={label} data-dense={columns.length > 31 || undefined}>
        {columns.map(({ key, words, mark, values }) => (
          <li key={key} data-tip={words}>
            <span className="only-spoken">{words}</span>
            <span className={css.column} aria-hidden>
              {(Object.keys(values) as Tone[]).map((tone) => (
                <i
                  key={tone}
                  data-tone={tone}
                  style={{ height: highest ? `${(100 * values[tone]!) / highest}%` : undefined }}
                />
              ))}
            </span>
            {mark && <small aria-hidden>{mark}</small>}
          </li>
        ))}
      </ul>
    </figure>
  );
}

interface Rank {
  name: string;
  detail?: string;
  value: number;
  /** The part of `value` that failed. */
  bad?: number;
  /** The formatted value. */
  figure: ReactNode;
  tip?: string;
}

/** Bar chart of named values. Pass the largest first. */
export function Ranking({ label, ranks, tone = "agent" }: { label: string; ranks: Rank[]; tone?: Tone }) {
  const highest = Math.max(...ranks.map(({ value }) => value), 1);
  return (
    <ul role="list" aria-label={label} className={css.ranking}>
      {ranks.map(({ name, detail, value, bad = 0, figure, tip }, index) => (
        <li key={index} data-tip={tip}>
          <span>
            {name}
            {detail && <small> · {detail}</small>}
          </span>
          <b>{figure}</b>
          <span className={css.bar} aria-hidden>
            <i data-tone={tone} style={{ width: `${(100 * (value - bad)) / highest}%` }} />
            <i data-tone="bad" style={{ width: `${(100 * bad) / highest}%` }} />
          </span>
        </li>
      ))}
    </ul>
  );
}

interface GaugeProps {
  label: string;
  /** From 0 to 100. */
  percent: number;
  detail?: ReactNode;
}

/** Shows how much of a limit is used, with a warning from 80 %. */
export function Gauge({ label, percent, detail }: GaugeProps) {
  const used = Math.round(percent);
  return (
    <div className={css.gauge} data-level={used >= 95 ? "bad" : used >= 80 ? "warn" : undefined}>
      <span>{label}</span>
      <span
        role="meter"
        aria-label={label}
        aria-valuenow={used}
        aria-valuemin={0}
        aria-valuemax={100}
        className={css.bar}
      >
        <i style={{ width: `${Math.min(100, Math.max(0, percent))}%` }} />
      </span>
      <b>{formatNumber(used / 100, { style: "percent" })}</b>
      {detail && <small>{detail}</small>}
    </div>
  );
}
