import { call } from "../../bridge/call";
import { dropUnsaved, setUnsaved } from "../../bridge/drafts";
import { methodOf } from "../../bridge/methods";
import type { Agent, Setting, Task } from "../../bridge/records";
import { isOver } from "../../bridge/runs";
import { type Workspace, refreshWorkspace } from "../../bridge/workspace";
import { navigate } from "../../frame/route";
import { markInvisibleInLine, markInvisible } from "../../components/invisibleCharacters";
import { currentLanguage, formatClock, weekdayNames, formatList, languages, t } from "../../texts";
import { intervalInWords } from "../../texts/intervals";

declare module "../../bridge/commands" {
  interface Results {
    schedule_action: unknown;
  }
}

/** A task that an agent does by itself at set times. Times are in the form "07:00", days from 1 (Monday) to 7. */
export interface Schedule {
  id: string;
  name: string;
  prompt: string;
  agentId: string;
  accountId?: string;
  model?: string;
  effort?: string;
  time: string;
  moreTimes?: string[] | null;
  days: number[];
  /** Checks pages repeatedly, and starts the agent when one has changed. */
  watch?: boolean;
  everyMinutes?: number | null;
  until?: string | null;
  watchUrls?: string[] | null;
  news?: boolean;
  newsFeeds?: string[] | null;
  newsHours?: number | null;
  briefing?: boolean;
  suggest?: boolean;
  endAt?: number | null;
  /** Text in the form's time field that is not a valid time. */
  endTime?: string;
  enabled: boolean;
  ended?: boolean;
  autoApprove?: boolean;
  /** Gives the agent what imported chats say about the task, and the shared list of ideas. */
  includeHistory?: boolean;
  includeIdeas?: boolean;
  /** The agent's rights have changed since the user accepted them. */
  scopeChanged?: boolean;

  lastDate?: string | null;
  lastSlot?: string | null;
  lastRunAt?: number | null;
  lastTaskId?: string | null;
  lastError?: string | null;
  /** "reported", "quiet" (nothing new), "unchanged" (no page has changed) or "changed" (edited while it started) */
  lastResult?: string | null;
  lastFinishedAt?: number | null;
  conversationId?: string | null;
  /** Chats with earlier reports, in which the user has then continued. */
  earlierChats?: string[] | null;
  /** Set while the data for the agent is being gathered. */
  dispatchId?: string | null;
}

/** Adds an account to the schedule if its agent leaves the choice open, since nobody can choose when it starts. */
export function withAccount(
  schedule: Schedule,
  agent: Agent | undefined,
  { accounts, accountsForAsking }: Pick<Workspace, "accounts" | "accountsForAsking">,
): Schedule {
  const own = agent?.accountId;
  if (schedule.accountId || !agent || (own && own !== "auto")) return schedule;
  const connected = accounts.filter(({ status }) => status === "connected");
  const asks = agent.permission === "ask" && connected.find(({ id }) => accountsForAsking?.includes(id));
  const account = asks || (connected.find((one) => methodOf(one).agent) ?? connected[0]);
  return { ...schedule, accountId: account?.id };
}

export const isSchedule = (row: Setting): row is Setting & Schedule => row.id.startsWith("schedule:");

const everyDay = [1, 2, 3, 4, 5, 6, 7];
export const workdays = [1, 2, 3, 4, 5];
/** Initial values of a schedule that runs repeatedly. */
export const hourly = { watch: true, everyMinutes: 60, until: "18:00" };

/** The values that determine the next start. Workflows have them, too. */
type Timing = Pick<Schedule, "time" | "days" | "enabled"> & Partial<Schedule>;

const timesOf = ({ time, moreTimes }: Timing) => [...new Set([time, ...(moreTimes ?? [])])].sort();

const sameDays = (days: number[], others: number[]) =>
  days.length === others.length && others.every((day) => days.includes(day));

export function daysInWords(days: number[]): string {
  if (sameDays(days, everyDay)) return t("Every day", "Každý den");
  if (sameDays(days, workdays)) return t("On workdays", "V pracovní dny");
  return formatList([...days].sort().map((day) => weekdayNames("short")[day - 1]!));
}

/** Returns a text such as "Every day at 07:00". */
export function whenInWords(schedule: Schedule): string {
  const days = daysInWords(schedule.days);
  if (!schedule.watch) return t("{0} at {1}", "{0} v {1}", days, formatList(timesOf(schedule).map(formatClock)));
  const interval = intervalInWords(schedule.everyMinutes ?? 60);
  const [from, to] = [schedule.time, schedule.until ?? ""].map(formatClock);
  return t("{0}, {1} from {2} to {3}", "{0}, {1} od {2} do {3}", days, interval, from!, to!);
}

const dateOf = (date: Date) =>
  [date.getFullYear(), date.getMonth() + 1, date.getDate()].map((part) => String(part).padStart(2, "0")).join("-");

const dateAt = (day: Date, time: string) => {
  const [hours = 0, minutes = 0] = time.split(":").map(Number);
  return new Date(day.getFullYear(), day.getMonth(), day.getDate(), hours, minutes);
};

const daysAfter = (day: Date, count: number) => new Date(day.getFullYear(), day.getMonth(), day.getDate() + count);

function nextWatch(schedule: Timing, day: Date, now: Date): Date | undefined {
  const start = dateAt(day, schedule.time);
  const last = (schedule.lastRunAt ?? 0) * 1000;
  const interval = (schedule.everyMinutes ?? 60) * 60_000;
  const again = last - now.getTime() > interval ? 0 : last + interval; // 0: noted by a wrong clock
  const next = new Date(Math.max(start.getTime(), now.getTime(), again));
  return next < dateAt(day, schedule.until ?? "") ? next : undefined;
}

/**
 * Whether a start counts as done, because it is not later than the last one. Clocks can be set back. A last start that
 * is more than a day ahead was noted by a wrong clock and is ignored.
 */
const isDone = (last: string | null | undefined, start: string, day: Date) =>
  Boolean(last) && start <= last! && last!.slice(0, 10) <= dateOf(daysAfter(day, 1));

function nextTime(schedule: Timing, day: Date, now: Date): Date | undefined {
  const times = timesOf(schedule);
  const date = dateOf(day);
  const last = new Date((schedule.lastRunAt ?? 0) * 1000);
  const wasEarly =
    schedule.lastDate === date &&
    !schedule.lastSlot?.startsWith(date) &&
    dateOf(last) === date &&
    last < dateAt(day, times[0] ?? "");
  if (times.length === 1 && isDone(schedule.lastDate, date, day) && !wasEarly) return undefined;
  const isFree = (time: string) => !isDone(schedule.lastSlot, `${date} ${time}`, day);
  // The latest missed time is caught up on.
  const passed = times.filter((time) => dateAt(day, time) <= now).pop();
  if (passed && isFree(passed)) return now;
  const coming = times.find((time) => dateAt(day, time) > now && isFree(time));
  return coming ? dateAt(day, coming) : undefined;
}

/** Returns the next start, `now` if that is immediately. Undefined if there is none. */
export function nextStart(schedule: Timing, now = new Date()): Date | undefined {
  if (!schedule.enabled) return undefined;
  for (let ahead = 0; ahead < 14; ahead++) {
    const day = daysAfter(now, ahead);
    if (!schedule.days.includes(day.getDay() || 7)) continue;
    const next = (schedule.watch ? nextWatch : nextTime)(schedule, day, now);
    if (next) return schedule.endAt && next.getTime() >= schedule.endAt * 1000 ? undefined : next;
  }
  return undefined;
}

const startsAtOnce = (schedule: Timing) => (nextStart(schedule)?.getTime() ?? Infinity) - Date.now() < 60_000;

export const immediateStartInWords = (schedule: Timing) =>
  startsAtOnce(schedule) &&
  (schedule.watch
    ? t("It starts as soon as you save it.", "Spustí se hned po uložení.")
    : t(
        "Today's time has already passed, so it starts as soon as you save it.",
        "Dnešní čas už uplynul, takže se spustí hned po uložení.",
      ));

export const isUnfinished = (task: Task | undefined) => task !== undefined && !isOver(task);

/** Saves a schedule. The user accepts what its agent may do, since the form and the dialog to resume show it. */
export async function saveSchedule(value: Schedule): Promise<Schedule> {
  const saved = await call("schedule_action", { action: "save", payload: { value, confirmed: true } });
  await refreshWorkspace();
  return saved as Schedule;
}

export async function deleteSchedule(id: string) {
  await call("schedule_action", { action: "delete", payload: { id } });
  dropUnsaved(id);
  await refreshWorkspace();
}

/** Starts a schedule and returns the agent's run. First waits until the pages and news for it are gathered. */
export async function startNow(id: string): Promise<Task> {
  try {
    return (await call("schedule_action", { action: "runNow", payload: { id } })) as Task;
  } finally {
    await refreshWorkspace();
  }
}

/**
 * Returns the texts of ready-made tasks. They name the language of the answer. The back end recognizes them by their
 * beginning and end.
 */
export const presetPrompts = (code: string = currentLanguage()) => {
  const language = new Intl.DisplayNames(["en"], { type: "language" }).of(code) ?? "English";
  return {
    news:
      `Prepare my news digest. Write in ${language}. Choose what matters most, say in one sentence why it does, ` +
      "keep politics neutral and say plainly when something is uncertain.",
    morning:
      `Prepare my morning briefing in ${language}. Begin with what needs my decision, then what was finished and ` +
      "what comes today. Keep it under 15 bullet points.",
    attention:
      "Check whether anything needs my attention (for example a failed Vercel deployment, a broken page or an " +
      `unanswered question). Say what it is and what you suggest. Reply in ${language}.`,
  };
};

/** Adapts ready-made tasks to the current language, so that answers are in it. Edited tasks stay as they are. */
export async function localizePresets(schedules: Schedule[]) {
  const texts = presetPrompts();
  const written = Object.keys(languages).map(presetPrompts);
  const kinds = Object.keys(texts) as (keyof typeof texts)[];
  const old = schedules.flatMap(({ id, prompt }) => {
    const kind = kinds.find((one) => written.some((others) => others[one] === prompt));
    return kind && prompt !== texts[kind] ? [{ id, prompt: texts[kind] }] : [];
  });
  const changed = await Promise.all(
    old.map((payload) => call("schedule_action", { action: "localizePreset", payload }).catch(() => false)),
  );
  if (changed.includes(true)) await refreshWorkspace();
}

export const asksFirst = (agent: Agent | undefined) => agent?.permission === "ask";

let proposed: Partial<Schedule> = {};
export const getProposed = () => proposed;

/**
 * Opens the form with a schedule that an agent has proposed. It is not saved yet. Invisible characters are replaced,
 * since fields can't show them.
 */
export function editProposed(schedule: Schedule) {
  proposed = { ...schedule, name: markInvisibleInLine(schedule.name), prompt: markInvisible(schedule.prompt) };
  setUnsaved("schedules/proposed", {});
  navigate("catalog", "scheduled", "proposed");
}
