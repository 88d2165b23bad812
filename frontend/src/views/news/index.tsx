import { Newspaper, Plus } from "lucide-react";
import { useState } from "react";
import { type Task, latestFirst } from "../../bridge/records";
import { useAsync } from "../../bridge/useAsync";
import { useWorkspace, workspaceCall } from "../../bridge/workspace";
import { linkTo } from "../../frame/route";
import { Button } from "../../components/Button";
import { EmptyState } from "../../components/EmptyState";
import { Markdown } from "../../components/Markdown";
import { Select } from "../../components/Menu";
import { Card, Page, Problem, Section } from "../../components/Page";
import { BusyIndicator } from "../../components/Progress";
import { formatDateTime, t } from "../../texts";
import { MissingResultNote, openSchedule, runNow } from "../schedules";
import { FeedResult } from "../schedules/Feeds";
import { testFeeds } from "../schedules/feedTest";
import { type Schedule, isUnfinished, isSchedule, whenInWords } from "../schedules/schedules";
import css from "../schedules/schedules.module.css";

/** The latest briefing, or an earlier one that the user selects. */
function Briefings({ schedule }: { schedule: Schedule }) {
  const [chosen, choose] = useState<string>();
  const working = useWorkspace(({ tasks }) => {
    const task = tasks[schedule.lastTaskId ?? ""];
    return isUnfinished(task) && task?.status !== "waiting-approval";
  });
  const { id, conversationId, earlierChats, lastTaskId } = schedule;
  // After the user has asked about a briefing, the next one is in another chat.
  const chats = useWorkspace(({ tasks }) => {
    const own = Object.values(tasks).filter(({ scheduleId }) => scheduleId === id);
    return [...new Set([conversationId, ...(earlierChats ?? []), ...own.map((task) => task.conversationId)])]
      .filter(Boolean)
      .join();
  });
  const runs = useAsync(async () => {
    const all = chats ? chats.split(",").map((chat) => workspaceCall("runsOfConversation", { id: chat })) : [];
    const isBriefing = ({ status, scheduleId }: Task) => status === "completed" && scheduleId === id;
    return latestFirst((await Promise.all(all)).flat().filter(isBriefing));
  }, [chats, lastTaskId, working]);
  const shown = runs.value?.find(({ id }) => id === chosen) ?? runs.value?.[0];
  const whole = useAsync(
    async () => (shown ? await workspaceCall("task", { id: shown.id, trimmed: true }) : undefined),
    [shown?.id],
  );
  if (runs.problem !== undefined) return <Problem problem={runs.problem} onRetry={runs.reload} />;
  if (working) return <BusyIndicator small label={t("Choosing today's news…", "Vybírají se dnešní zprávy…")} />;
  if (!runs.value) return <BusyIndicator small label={t("Loading…", "Načítá se…")} />;
  if (!shown)
    return (
      <p>
        {t(
          "No briefing yet. It will arrive at its set time, or you can get one now.",
          "Přehled zatím není. Přijde v nastavený čas, nebo si o něj řekněte hned.",
        )}
      </p>
    );
  return (
    <>
      {runs.value.length > 1 && (
        <div>
          <Select
            label={t("Briefing", "Přehled")}
            value={shown.id}
            options={runs.value.map(({ id, createdAt }) => ({ value: id, label: formatDateTime(createdAt) }))}
            onChange={choose}
          />
        </div>
      )}
      {whole.problem !== undefined && <Problem problem={whole.problem} onRetry={whole.reload} />}
      {whole.value && <Markdown text={whole.value.output} />}
    </>
  );
}

/** Current content of each source. Loaded only when the user opens it. */
function Sources({ feeds }: { feeds: string[] }) {
  const { value, problem } = useAsync(() => testFeeds(feeds), [feeds.join("\n")]);
  if (problem !== undefined) return <Problem problem={problem} />;
  if (!value) return <BusyIndicator small label={t("Reading the sources…", "Čtou se zdroje…")} />;
  return (
    <ul role="list" className={css.feedResults}>
      {value.map((result) => (
        <FeedResult key={result.address} result={result} />
      ))}
    </ul>
  );
}

function BriefingSchedule({ schedule }: { schedule: Schedule }) {
  const [showsSources, setShowsSources] = useState(false);
  const feeds = schedule.newsFeeds ?? [];
  return (
    <Section
      title={schedule.name}
      lead={whenInWords(schedule)}
      actions={
        <>
          <a href={linkTo("catalog", "scheduled", schedule.id)}>{t("Edit", "Upravit")}</a>
          <Button size="small" icon={Newspaper} onPress={() => runNow(schedule)}>
            {t("Get the news now", "Připravit zprávy teď")}
          </Button>
        </>
      }
    >
      <MissingResultNote schedule={schedule} />
      {/* The key makes a new briefing replace an earlier one that the user has selected. */}
      <Briefings key={schedule.lastTaskId} schedule={schedule} />
      <Card>
        <details onToggle={({ currentTarget }) => currentTarget.open && setShowsSources(true)}>
          <summary>{t("Sources: {0}", "Zdroje: {0}", feeds.length)}</summary>
          {showsSources && <Sources feeds={feeds} />}
        </details>
      </Card>
    </Section>
  );
}

export default function News() {
  const schedules: Schedule[] = useWorkspace(({ settings }) => settings.filter(isSchedule).filter(({ news }) => news));
  const add = (
    <Button icon={Plus} tone="main" onPress={() => openSchedule("news")}>
      {t("New briefing", "Nový přehled")}
    </Button>
  );
  if (schedules.length === 0) {
    return (
      <EmptyState title={t("No briefing yet", "Zatím žádný přehled")} action={add}>
        {t(
          "Add the sources you trust. Tavrel reads them, and an agent tells you what matters.",
          "Zadejte zdroje, kterým věříte. Tavrel je přečte a agent vám řekne, na čem záleží.",
        )}
      </EmptyState>
    );
  }
  return (
    <Page title={t("News", "Zprávy")} actions={add}>
      {schedules.map((schedule) => (
        <BriefingSchedule key={schedule.id} schedule={schedule} />
      ))}
    </Page>
  );
}
