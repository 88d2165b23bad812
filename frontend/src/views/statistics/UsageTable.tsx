import { useState } from "react";
import { useWorkspace } from "../../bridge/workspace";
import { Button } from "../../components/Button";
import { formatNumber, t } from "../../texts";
import { explain } from "../../texts/problems";
import { type Usage, type UsageRow, formatTokens, runsInWords } from "./statistics";
import css from "./statistics.module.css";

const maxShown = 8;

const kinds = {
  summaries: () => t("Summaries of chats", "Souhrny chatů"),
  reviews: () => t("Reviews", "Kontroly"),
  colleagues: () => t("Questions between agents", "Dotazy mezi agenty"),
};

interface Line {
  key: string;
  accountId: string;
  model: string;
  runs: number;
  read: number;
  cached: number;
  written: number;
}

/** Returns the number of tokens read. Some programs count cached ones as input, others separately. */
const tokensRead = (row: UsageRow) =>
  (row.inputTokens ?? 0) + (row.cacheIncludedInInput ? 0 : (row.cacheReadTokens ?? 0) + (row.cacheWriteTokens ?? 0));

/** Returns one line for each account and model. Agents have a chart of their own. */
function linesOf(rows: UsageRow[]): Line[] {
  const lines = new Map<string, Line>();
  for (const row of rows) {
    const { accountId, model } = row;
    const key = `${accountId} ${model}`;
    const line = lines.get(key) ?? { key, accountId, model, runs: 0, read: 0, cached: 0, written: 0 };
    lines.set(key, {
      ...line,
      runs: line.runs + row.runs,
      read: line.read + tokensRead(row),
      cached: line.cached + (row.cacheReadTokens ?? 0),
      written: line.written + (row.outputTokens ?? 0),
    });
  }
  return [...lines.values()].sort((a, b) => b.read + b.written - a.read - a.written || b.runs - a.runs);
}

/** Usage of the runs, as reported by their programs and services. */
export function UsageTable({ usage: { rows, automatic } }: { usage: Usage }) {
  const [showsAll, setShowsAll] = useState(false);
  const names = useWorkspace(({ accounts }) => accounts);
  const lines = linesOf(rows);
  if (lines.length === 0) return null;
  const unknown = rows.reduce((sum, { unknownRuns }) => sum + unknownRuns, 0);
  const notes = [
    t(
      "Every attempt counts here, and so does what happens by itself. The figures above only count finished runs",
      "Tady se počítá každý pokus i to, co se děje samo. Čísla výše počítají jen dokončené běhy",
    ),
    ...automatic.map(
      ({ kind, runs, totalTokens }) =>
        `${kinds[kind]()}: ${runsInWords(runs)}, ${t("{0} tokens", "{0} tokenů", formatTokens(totalTokens))}`,
    ),
    ...(unknown ? [t("No token count from: {0}", "Tokeny neuvedlo: {0}", runsInWords(unknown))] : []),
  ];
  return (
    <section className={css.panel}>
      <header>
        <h2>{t("Usage", "Spotřeba")}</h2>
      </header>
      <div className={css.scroll}>
        <table>
          <thead>
            <tr>
              <th scope="col">{t("Account", "Účet")}</th>
              <th scope="col">{t("Model", "Model")}</th>
              <th scope="col">{t("Runs", "Běhy")}</th>
              <th scope="col">{t("Tokens read", "Přečtené tokeny")}</th>
              <th scope="col">{t("from the cache", "z mezipaměti")}</th>
              <th scope="col">{t("Tokens written", "Napsané tokeny")}</th>
            </tr>
          </thead>
          <tbody>
            {lines.slice(0, showsAll ? undefined : maxShown).map(({ key, accountId, model, runs, ...tokens }) => (
              <tr key={key}>
                <td>
                  <span className="two-lines">
                    {names.find(({ id }) => id === accountId)?.alias ?? t("A removed account", "Odebraný účet")}
                  </span>
                </td>
                <td>{explain(model)}</td>
                <td>{formatNumber(runs)}</td>
                {[tokens.read, tokens.cached, tokens.written].map((count, index) => (
                  <td key={index} data-tip={count ? formatNumber(count) : undefined}>
                    {count ? formatTokens(count) : "–"}
                  </td>
                ))}
              </tr>
            ))}
          </tbody>
        </table>
      </div>
      {lines.length > maxShown && !showsAll && (
        <div>
          <Button size="small" onPress={() => setShowsAll(true)}>
            {t("Show all", "Zobrazit vše")}
          </Button>
        </div>
      )}
      <p className={css.note}>
        {notes.map((note) => `${note}. `)}
        {t(
          "Only what ran in Tavrel is counted; the limits of your accounts also count what you do elsewhere.",
          "Počítá se jen to, co běželo v Tavrelu; do limitů vašich účtů patří i to, co děláte jinde.",
        )}
      </p>
    </section>
  );
}
