import { useState } from "react";
import { call } from "../../bridge/call";
import { useAsync } from "../../bridge/useAsync";
import { useWorkspace } from "../../bridge/workspace";
import { navigate } from "../../frame/route";
import { Button } from "../../components/Button";
import { ColumnChart, Ranking } from "../../components/Charts";
import { RadioGroup } from "../../components/Choice";
import { EmptyState } from "../../components/EmptyState";
import { Page, Problem } from "../../components/Page";
import { BusyIndicator } from "../../components/Progress";
import { formatDuration, formatNumber, t } from "../../texts";
import { UsageTable } from "./UsageTable";
import { formatHour, formatWeekday } from "./dates";
import { type Count, type Statistics, columnsOf, formatTokens, readUsage, runsInWords } from "./statistics";
import css from "./statistics.module.css";

const spans = {
  "7": () => t("7 days", "7 dní"),
  "30": () => t("30 days", "30 dní"),
  "90": () => t("90 days", "90 dní"),
  "365": () => t("A year", "Rok"),
};
type Span = keyof typeof spans;

/** Change since the previous period of the same length. */
function Change({ now, before }: { now: number; before: number }) {
  if (!before) return null;
  const percent = formatNumber((now - before) / before, { style: "percent", signDisplay: "exceptZero" });
  return <small>{t("{0} vs. the previous period", "{0} oproti minulému období", percent)}</small>;
}

function Figure({ label, children, below }: { label: string; children: React.ReactNode; below?: React.ReactNode }) {
  return (
    <div className={css.figure}>
      <dt>{label}</dt>
      <dd>
        <b>{children}</b>
        {below}
      </dd>
    </div>
  );
}

function KeyFigures({ statistics: { totals, previous, savings } }: { statistics: Statistics }) {
  return (
    <dl className={css.figures}>
      <Figure label={t("Runs", "Běhy")} below={<Change now={totals.runs} before={previous.runs} />}>
        {formatNumber(totals.runs)}
      </Figure>
      <Figure
        label={t("Failed", "Nepovedlo se")}
        below={
          <small>
            {t("{0} of all", "{0} ze všech", formatNumber(totals.failed / totals.runs, { style: "percent" }))}
          </small>
        }
      >
        {formatNumber(totals.failed)}
      </Figure>
      <Figure label={t("Tokens", "Tokeny")} below={<Change now={totals.tokens} before={previous.tokens} />}>
        {formatTokens(totals.tokens)}
      </Figure>
      <Figure label={t("On average", "V průměru")} below={<small>{t("per run", "na jeden běh")}</small>}>
        {formatDuration(totals.avgSeconds)}
      </Figure>
      {savings.tokens > 0 && (
        <Figure label={t("Tokens saved", "Ušetřené tokeny")} below={<small>{t("estimated", "odhad")}</small>}>
          {formatTokens(savings.tokens)}
        </Figure>
      )}
    </dl>
  );
}

function Panel({ title, actions, children }: { title: string; actions?: React.ReactNode; children: React.ReactNode }) {
  return (
    <section className={css.panel}>
      <header>
        <h2>{title}</h2>
        {actions}
      </header>
      {children}
    </section>
  );
}

function ActivityOverTime({ statistics }: { statistics: Statistics }) {
  const [what, setWhat] = useState<"runs" | "tokens">("runs");
  return (
    <Panel
      title={statistics.days.length > 60 ? t("By week", "Podle týdnů") : t("By day", "Podle dnů")}
      actions={
        <RadioGroup
          label={t("What is shown", "Co se zobrazuje")}
          value={what}
          options={[
            { value: "runs", label: t("Runs", "Běhy") },
            { value: "tokens", label: t("Tokens", "Tokeny") },
          ]}
          onChange={setWhat}
        />
      }
    >
      <ColumnChart
        label={what === "runs" ? t("Runs", "Běhy") : t("Tokens", "Tokeny")}
        columns={columnsOf(statistics.days, what)}
        top={what === "runs" ? formatNumber : formatTokens}
        legend={what === "runs" ? { agent: t("Done", "Hotovo"), bad: t("Failed", "Nepovedlo se") } : {}}
      />
    </Panel>
  );
}

function TopList({ title, counts }: { title: string; counts: Count[] }) {
  if (counts.length === 0) return null;
  return (
    <Panel title={title}>
      <Ranking
        label={title}
        ranks={counts.map(({ name, runs, failed, tokens }) => ({
          name,
          value: runs,
          bad: failed,
          figure: runsInWords(runs),
          tip: t("{0} tokens, {1} failed", "{0} tokenů, {1} se nepovedlo", formatNumber(tokens), failed),
        }))}
      />
    </Panel>
  );
}

function RunsByTime({ statistics }: { statistics: Statistics }) {
  return (
    <Panel title={t("When your agents work", "Kdy agenti pracují")}>
      <div className={css.when}>
        <ColumnChart
          small
          label={t("By weekday", "Podle dne v týdnu")}
          columns={statistics.weekdays.map((runs, index) => ({
            key: String(index),
            words: `${formatWeekday(index, "long")}: ${runsInWords(runs)}`,
            mark: formatWeekday(index, "short"),
            values: { agent: runs },
          }))}
        />
        <ColumnChart
          small
          label={t("By hour", "Podle hodin")}
          columns={statistics.hours.map((runs, hour) => ({
            key: String(hour),
            words: `${formatHour(hour)}: ${runsInWords(runs)}`,
            mark: hour % 6 === 0 ? formatHour(hour) : undefined,
            values: { agent: runs },
          }))}
        />
      </div>
    </Panel>
  );
}

function LongestRuns({ runs }: { runs: Statistics["longest"] }) {
  if (runs.length === 0) return null;
  return (
    <Panel title={t("The longest runs", "Nejdelší běhy")}>
      <Ranking
        label={t("The longest runs", "Nejdelší běhy")}
        ranks={runs.map(({ seconds, title, agent }) => ({
          name: title.trim() || t("No text", "Bez textu"),
          detail: agent,
          value: seconds,
          figure: formatDuration(seconds),
        }))}
      />
    </Panel>
  );
}

function Savings({ savings: { models, uncounted } }: { savings: Statistics["savings"] }) {
  if (models.length === 0) return null;
  return (
    <Panel title={t("Tokens saved", "Ušetřené tokeny")}>
      <Ranking
        tone="you"
        label={t("Tokens saved", "Ušetřené tokeny")}
        ranks={models.map(({ name, runs, used, saved }) => ({
          name,
          value: saved,
          figure: formatTokens(saved),
          tip: t("{0}, {1} tokens used", "{0}, využito {1} tokenů", runsInWords(runs), formatNumber(used)),
        }))}
      />
      <p className={css.note}>
        {t(
          "An estimate of what the official programs save compared with asking their models directly.",
          "Odhad toho, co oficiální programy ušetří oproti přímým dotazům na jejich modely.",
        )}{" "}
        {uncounted > 0 && t("Not counted: {0}.", "Nezapočítáno: {0}.", runsInWords(uncounted))}
      </p>
    </Panel>
  );
}

export default function StatisticsPage() {
  const [span, setSpan] = useState<Span>("30");
  const finishedCount = useWorkspace(({ tasks }) => Object.values(tasks).filter(({ finishedAt }) => finishedAt).length);
  const {
    value: statistics,
    problem,
    reload,
  } = useAsync(() => call("stats_action", { days: Number(span) }), [span, finishedCount]);
  // Loaded separately, since it fails if a single run can't be read.
  const usage = useAsync(() => readUsage(Number(span)), [span, finishedCount]);
  const isEmpty = statistics?.totals.runs === 0;
  return (
    <Page
      wide
      title={t("Statistics", "Statistiky")}
      lead={t("What your agents did, and what it used.", "Co agenti udělali a kolik tokenů na to padlo.")}
      actions={
        <RadioGroup
          label={t("Period", "Období")}
          value={span}
          options={(Object.keys(spans) as Span[]).map((value) => ({ value, label: spans[value]() }))}
          onChange={setSpan}
        />
      }
    >
      {problem !== undefined && <Problem problem={problem} onRetry={reload} />}
      {!statistics && problem === undefined && <BusyIndicator label={t("Counting…", "Počítá se…")} />}
      {isEmpty && (
        <EmptyState
          title={t("Nothing finished in this period", "V tomto období nic nedokončeno")}
          action={
            <Button tone="main" onPress={() => navigate("reception")}>
              {t("Give an agent a task", "Zadat agentovi úkol")}
            </Button>
          }
        >
          {t(
            "Once agents have done some work, you'll see their figures here.",
            "Jakmile agenti něco udělají, budou tu jejich čísla.",
          )}
        </EmptyState>
      )}
      {statistics && !isEmpty && (
        <div className={css.parts}>
          <KeyFigures statistics={statistics} />
          <ActivityOverTime statistics={statistics} />
          <div className={css.pair}>
            <TopList title={t("Agents", "Agenti")} counts={statistics.agents} />
            <TopList title={t("Projects", "Projekty")} counts={statistics.projects} />
            <TopList title={t("Models", "Modely")} counts={statistics.actualModels} />
            <TopList title={t("Accounts", "Účty")} counts={statistics.accounts} />
          </div>
          <RunsByTime statistics={statistics} />
          {usage.problem !== undefined ? (
            <Panel title={t("Usage", "Spotřeba")}>
              <Problem problem={usage.problem} onRetry={usage.reload} />
            </Panel>
          ) : (
            usage.value && <UsageTable usage={usage.value} />
          )}
          <div className={css.pair}>
            <LongestRuns runs={statistics.longest} />
            <Savings savings={statistics.savings} />
          </div>
        </div>
      )}
    </Page>
  );
}
