import { ExternalLink, Plus } from "lucide-react";
import { openLink } from "../../bridge/openLink";
import { useAsync } from "../../bridge/useAsync";
import { useWorkspace, workspaceCall } from "../../bridge/workspace";
import { linkTo } from "../../frame/route";
import { Badge } from "../../components/Badge";
import { Button, IconButton } from "../../components/Button";
import { ProposedChanges } from "../../components/Diff";
import { EmptyState } from "../../components/EmptyState";
import { Page, Section } from "../../components/Page";
import { BusyIndicator } from "../../components/Progress";
import { diffReplacement } from "../../components/diff";
import { formatAgo, t, useMinuteTick } from "../../texts";
import { MissingResultNote, openSchedule, runNow } from "../schedules";
import { type Schedule, isSchedule, whenInWords } from "../schedules/schedules";
import { type PageChange, parseChanges } from "./pageChanges";
import css from "./watched.module.css";

const unreadable = () => t("Couldn't be read", "Nešlo přečíst");

function describeChange({ note, added, removed }: PageChange) {
  if (note === "first") return t("Checked for the first time", "Zkontrolováno poprvé");
  if (note) return unreadable();
  return added.length + removed.length === 0 ? t("Only the order changed", "Změnilo se jen pořadí") : undefined;
}

/** State of a schedule's pages, as stored by the back end. */
interface WatchState {
  /** Error messages of the pages that couldn't be read, by address. */
  pages: Record<string, string>;
  /** Time of the last change and the run that tells what changed, by address. */
  changes?: Record<string, { taskId: string; at: number } | null>;
}

async function loadChanges(id: string): Promise<PageChange[]> {
  try {
    const task = (await workspaceCall("task", { id, trimmed: true })) as { pageChanges?: string };
    return parseChanges(task.pageChanges ?? "");
  } catch {
    return []; // the run was deleted with its chat
  }
}

/** The pages of a schedule, each with its last change. */
function Watch({ schedule }: { schedule: Schedule }) {
  const { id, name, watchUrls, lastRunAt } = schedule;
  const watchState = useWorkspace(({ settings }) => settings.find((row) => row.id === `watch-pages:${id}`)) as
    WatchState | undefined;
  const changes = watchState?.changes ?? {};
  const tasks = [...new Set(Object.values(changes).flatMap((last) => last?.taskId ?? []))];
  const { value: reports } = useAsync(
    async () => new Map(await Promise.all(tasks.map(async (task) => [task, await loadChanges(task)] as const))),
    [tasks.join()],
  );
  useMinuteTick();
  const lastCheck = lastRunAt ? t("Checked {0}", "Zkontrolováno {0}", formatAgo(lastRunAt)) : undefined;
  return (
    <Section
      title={name}
      lead={[whenInWords(schedule), lastCheck].filter(Boolean).join(" · ")}
      actions={
        <>
          <a href={linkTo("catalog", "scheduled", id)}>{t("Edit", "Upravit")}</a>
          <Button size="small" onPress={() => runNow(schedule)}>
            {t("Check now", "Zkontrolovat teď")}
          </Button>
        </>
      }
    >
      <MissingResultNote schedule={schedule} />
      {!reports && <BusyIndicator small label={t("Loading…", "Načítá se…")} />}
      <ul role="list" className={css.pages}>
        {(watchUrls ?? []).map((url) => {
          const last = changes[url];
          const change = last && reports?.get(last.taskId)?.find(({ address }) => address === url);
          const isGone = Boolean(watchState?.pages[url]);
          const note = isGone ? unreadable() : change && describeChange(change);
          return (
            <li key={url}>
              <header>
                <strong>{url.replace(/^https?:\/\//, "")}</strong>
                <Badge>
                  {note ??
                    (last
                      ? t("Changed {0}", "Změněno {0}", formatAgo(last.at))
                      : t("No change yet", "Zatím beze změny"))}
                </Badge>
                <IconButton
                  size="small"
                  icon={ExternalLink}
                  label={t("Open {0}", "Otevřít {0}", url)}
                  onPress={() => openLink(url)}
                />
              </header>
              {change && !note && (
                <ProposedChanges files={[diffReplacement(url, change.removed.join("\n"), change.added.join("\n"))]} />
              )}
            </li>
          );
        })}
      </ul>
    </Section>
  );
}

export default function WatchedPages() {
  const schedules: Schedule[] = useWorkspace(({ settings }) =>
    settings.filter(isSchedule).filter(({ watch, watchUrls }) => watch && watchUrls?.length),
  );
  const add = (
    <Button icon={Plus} tone="main" onPress={() => openSchedule("watch")}>
      {t("Watch a page", "Hlídat stránku")}
    </Button>
  );
  if (schedules.length === 0) {
    return (
      <EmptyState title={t("No page is watched yet", "Zatím se nehlídá žádná stránka")} action={add}>
        {t(
          "Tavrel keeps checking a page, and an agent tells you when something on it matters to you.",
          "Tavrel stránku pravidelně kontroluje a agent vám řekne, když se na ní objeví něco pro vás.",
        )}
      </EmptyState>
    );
  }
  return (
    <Page
      title={t("Watched pages", "Sledované stránky")}
      lead={t("What was different the last time they changed.", "Co se lišilo, když se naposledy změnily.")}
      actions={add}
    >
      {schedules.map((schedule) => (
        <Watch key={schedule.id} schedule={schedule} />
      ))}
    </Page>
  );
}
