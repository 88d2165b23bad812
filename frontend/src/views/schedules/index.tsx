import { CalendarClock, MoreHorizontal, Pencil, Play, Plus, Trash2 } from "lucide-react";
import { useEffect, useId, useMemo, useState } from "react";
import { useUnreadReports } from "../../bridge/unread";
import type { Agent, Task } from "../../bridge/records";
import { useWorkspace, workspace } from "../../bridge/workspace";
import { linkTo, navigate } from "../../frame/route";
import type { ViewProps } from "../../frame/page";
import { Avatar } from "../../components/Avatar";
import { Badge } from "../../components/Badge";
import { Button, IconButton } from "../../components/Button";
import { Toggle } from "../../components/Choice";
import { Dialog } from "../../components/Dialog";
import { EmptyState } from "../../components/EmptyState";
import { Menu } from "../../components/Menu";
import { Page } from "../../components/Page";
import { notify } from "../../components/Toast";
import { RemoveDialog } from "../../components/RemoveDialog";
import { formatAgo, formatFutureTime, t, useLanguage, useMinuteTick } from "../../texts";
import { explain } from "../../texts/problems";
import { waitsForNetwork } from "../posts/blocker";
import { Editor } from "./Editor";
import { Rights, changedInWords } from "./Rights";
import css from "./schedules.module.css";
import {
  type Schedule,
  deleteSchedule,
  localizePresets,
  hourly,
  isUnfinished,
  isSchedule,
  nextStart,
  presetPrompts,
  saveSchedule,
  startNow,
  getProposed,
  whenInWords,
  workdays,
} from "./schedules";

const scheduleLink = (id: string) => linkTo("catalog", "scheduled", id);
export const openSchedule = (id: string) => navigate("catalog", "scheduled", id);

export async function runNow({ id, name }: Schedule) {
  const task = await startNow(id);
  const agent = workspace.get().agents.find(({ id }) => id === task.agentId)?.name ?? name;
  notify(
    task.status === "waiting-approval"
      ? t("{0} is waiting for your approval to start.", "{0} čeká na vaše schválení, než začne.", agent)
      : t("{0} has started", "Spuštěno: {0}", name),
    { label: t("Open", "Otevřít"), run: () => navigate("chat", task.conversationId) },
  );
}

/** State of a run that has no result, with a link to its chat, which tells why. */
function FailedRunBadge({ task }: { task: Task | undefined }) {
  const states = {
    "waiting-approval": ["you", t("Waiting for you", "Čeká na vás")],
    failed: ["bad", t("Failed", "Nepovedlo se")],
    interrupted: ["warn", t("Interrupted", "Přerušeno")],
  } as const;
  const state = task && task.status in states && states[task.status as keyof typeof states];
  return state ? (
    <a href={linkTo("chat", task.conversationId)}>
      <Badge tone={state[0]}>{state[1]}</Badge>
    </a>
  ) : null;
}

/** Explains why there is no new result, for pages that only show the results of a schedule. */
export function MissingResultNote({ schedule: { lastError, lastTaskId } }: { schedule: Schedule }) {
  const task = useWorkspace(({ tasks }) => tasks[lastTaskId ?? ""]);
  return lastError ? <small className={css.reason}>{explain(lastError)}</small> : <FailedRunBadge task={task} />;
}

/** The last result of a schedule, or what it is doing now. */
function State({ schedule }: { schedule: Schedule }) {
  const isUnread = useUnreadReports().includes(schedule.id);
  const task = useWorkspace(({ tasks }) => tasks[schedule.lastTaskId ?? ""]);
  useMinuteTick();
  if (schedule.dispatchId)
    return (
      <Badge tone="agent" dot>
        {t("Gathering what it needs", "Shromažďuje podklady")}
      </Badge>
    );
  if (task?.status === "waiting-approval") return <FailedRunBadge task={task} />;
  if (isUnfinished(task))
    return (
      <Badge tone="agent" dot>
        {t("Working now", "Právě pracuje")}
      </Badge>
    );
  if (schedule.lastError) return <Badge tone="bad">{t("Didn't start", "Nespustil se")}</Badge>;
  if (task?.status === "failed" || task?.status === "interrupted") return <FailedRunBadge task={task} />;
  const results: Record<string, string> = {
    reported: isUnread ? t("Read the report", "Přečíst přehled") : t("Reported", "Hotovo"),
    quiet: t("Nothing new", "Nic nového"),
    unchanged: t("No page changed", "Žádná stránka se nezměnila"),
    changed: t("Edited as it was starting", "Upraven při startu"),
  };
  const result = results[schedule.lastResult ?? ""];
  const when = schedule.lastResult === "reported" ? schedule.lastFinishedAt : schedule.lastRunAt;
  if (!result) return null;
  const badge = <Badge tone={isUnread ? "you" : undefined}>{when ? `${result} · ${formatAgo(when)}` : result}</Badge>;
  const { conversationId, lastResult } = schedule;
  return conversationId && lastResult === "reported" ? <a href={linkTo("chat", conversationId)}>{badge}</a> : badge;
}

function nextInWords(schedule: Schedule, task: Task | undefined): string {
  if (schedule.ended) return t("Has ended", "Skončil");
  if (!schedule.enabled) return t("Paused", "Pozastaven");
  const next = nextStart(schedule);
  if (!next) return t("No longer runs", "Už se nespustí");
  if (next.getTime() - Date.now() > 60_000) return t("Next: {0}", "Příště: {0}", formatFutureTime(next));
  if (isUnfinished(task)) return ""; // the previous run has to end first
  return waitsForNetwork(next)
    ? t("Waiting for the network", "Čeká na síť")
    : t("Starting shortly", "Za okamžik se spustí");
}

interface RowProps {
  schedule: Schedule;
  agent: Agent | undefined;
  onResume: () => void;
  onRemove: () => void;
}

function ScheduleRow({ schedule, agent, onResume, onRemove }: RowProps) {
  const task = useWorkspace(({ tasks }) => tasks[schedule.lastTaskId ?? ""]);
  const { id, name, enabled, conversationId, lastError } = schedule;
  const title = useId();
  return (
    <li className={css.line} data-off={!enabled || undefined}>
      <Avatar face={agent?.avatar} size={44} working={task?.status === "running"} />
      <a href={scheduleLink(id)}>
        <strong id={title} className="two-lines">
          {name}
        </strong>
        <span className="two-lines">
          {whenInWords(schedule)}
          {"\u00a0"}· {agent?.name ?? t("Its agent was removed", "Jeho agent byl odebrán")}
        </span>
        <small>{nextInWords(schedule, task)}</small>
      </a>
      <div className={css.result}>
        <State schedule={schedule} />
      </div>
      <div className={css.buttons}>
        <Button
          aria-describedby={title}
          size="small"
          icon={Play}
          disabled={isUnfinished(task)}
          onPress={() => runNow(schedule)}
        >
          {t("Run now", "Spustit teď")}
        </Button>
        <Toggle
          hideLabel
          label={t("Run {0} automatically", "Spouštět {0} automaticky", name)}
          checked={enabled}
          onChange={(on) => (on ? onResume() : saveSchedule({ ...schedule, enabled: false }))}
        />
        <Menu
          placement="bottom-end"
          items={[
            { label: t("Edit", "Upravit"), icon: Pencil, onChoose: () => openSchedule(id) },
            {
              label: t("Open its reports", "Otevřít jeho přehledy"),
              icon: CalendarClock,
              disabled: !conversationId,
              onChoose: () => navigate("chat", conversationId ?? ""),
            },
            null,
            { label: t("Remove", "Odebrat"), icon: Trash2, danger: true, onChoose: onRemove },
          ]}
        >
          <IconButton size="small" icon={MoreHorizontal} label={t("More for {0}", "Další možnosti: {0}", name)} />
        </Menu>
      </div>
      {lastError && <small className={css.reason}>{explain(lastError)}</small>}
      {schedule.scopeChanged && schedule.autoApprove && <small className={css.reason}>{changedInWords()}</small>}
    </li>
  );
}

/** Asks before a schedule is resumed. The user thereby accepts what the agent may do now, so the dialog shows it. */
function Resume({ schedule, agent, onClose }: { schedule: Schedule; agent: Agent | undefined; onClose: () => void }) {
  const resume = async () => {
    const isOver = (schedule.endAt ?? Infinity) * 1000 <= Date.now();
    await saveSchedule({ ...schedule, enabled: true, endAt: isOver ? null : schedule.endAt });
    onClose();
  };
  return (
    <Dialog
      title={t("Resume {0}?", "Obnovit {0}?", schedule.name)}
      lead={whenInWords(schedule)}
      onClose={onClose}
      footer={
        <>
          <Button onPress={onClose}>{t("Cancel", "Zrušit")}</Button>
          <Button tone="main" onPress={resume}>
            {t("Resume", "Obnovit")}
          </Button>
        </>
      }
    >
      <Rights agent={agent} startsAutomatically={schedule.autoApprove ?? false} />
    </Dialog>
  );
}

const soonest = (schedule: Schedule) => nextStart(schedule)?.getTime() ?? Infinity;

function ScheduleList() {
  const schedules: Schedule[] = useWorkspace(({ settings }) => settings.filter(isSchedule));
  const agents = useWorkspace(({ agents }) => agents);
  const language = useLanguage();
  const [dialog, setDialog] = useState<{ about: "resume" | "remove"; schedule: Schedule }>();
  useMinuteTick();
  useEffect(() => void localizePresets(schedules), [language]);
  const agentOf = ({ agentId }: Schedule) => agents.find(({ id }) => id === agentId);
  const add = (
    <Button icon={Plus} tone="main" onPress={() => openSchedule("new")}>
      {t("New schedule", "Nový rozvrh")}
    </Button>
  );
  if (schedules.length === 0) {
    return (
      <EmptyState title={t("Nothing runs automatically yet", "Zatím se nic nespouští samo")} action={add}>
        {t(
          "A morning briefing, a page to watch, today's news: choose when, and an agent does it.",
          "Ráno přehled, hlídaná stránka, zprávy dne: zvolte kdy a agent to udělá.",
        )}
      </EmptyState>
    );
  }
  return (
    <Page
      title={t("Scheduled", "Naplánované")}
      lead={t(
        "What your agents do on their own while Tavrel is open.",
        "Co vaši agenti dělají sami, dokud je Tavrel otevřený.",
      )}
      actions={add}
    >
      <ul role="list" className={css.lines}>
        {[...schedules]
          .sort((left, right) => soonest(left) - soonest(right) || left.name.localeCompare(right.name))
          .map((schedule) => (
            <ScheduleRow
              key={schedule.id}
              schedule={schedule}
              agent={agentOf(schedule)}
              onResume={() => setDialog({ about: "resume", schedule })}
              onRemove={() => setDialog({ about: "remove", schedule })}
            />
          ))}
      </ul>
      {dialog?.about === "resume" && (
        <Resume schedule={dialog.schedule} agent={agentOf(dialog.schedule)} onClose={() => setDialog(undefined)} />
      )}
      {dialog?.about === "remove" && (
        <RemoveDialog
          name={dialog.schedule.name}
          lead={t("Its reports are kept in their chat.", "Jeho přehledy zůstanou ve svém chatu.")}
          onRemove={() => deleteSchedule(dialog.schedule.id)}
          onClose={() => setDialog(undefined)}
        />
      )}
    </Page>
  );
}

/** Initial values of a new schedule by route, since other pages link here. */
const presets: Record<string, () => Partial<Schedule>> = {
  new: () => ({}),
  watch: () => ({ ...hourly, watchUrls: [""] }),
  news: () => ({ name: t("Today's news", "Dnešní zprávy"), prompt: presetPrompts().news, news: true, newsHours: 24 }),
  proposed: getProposed,
};

export default function Schedules({ rest: [id] }: ViewProps) {
  const known = useWorkspace(({ settings }) => settings.find((row) => row.id === id && isSchedule(row)));
  const agent = useWorkspace(({ agents }) => agents[0]?.id);
  const kind = presets[id ?? ""];
  const fresh = useMemo<Schedule>(
    () => ({
      id: `schedule:${crypto.randomUUID()}`,
      name: "",
      prompt: "",
      agentId: agent ?? "",
      time: "08:00",
      days: workdays,
      enabled: true,
      autoApprove: true,
      ...kind?.(),
    }),
    [id],
  );
  if (kind) return <Editor key={fresh.id} draftKey={`schedules/${id}`} schedule={fresh} />;
  return known ? (
    <Editor key={known.id} draftKey={known.id} schedule={known as unknown as Schedule} />
  ) : (
    <ScheduleList />
  );
}
