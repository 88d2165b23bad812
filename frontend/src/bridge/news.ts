import { useEffect } from "react";
import { type Kept, changeKept, interfaceState, useKept } from "./interfaceState";
import type { Task } from "./records";
import { chatOf, isOver, isShown } from "./runs";
import { useWorkspace } from "./workspace";

type Looks = Kept["conversations"];

const most = 300;

/** Returns when a run ended. A run interrupted by a crash has no end time, so its creation time is used. */
const endOf = ({ status, createdAt, finishedAt }: Task) => finishedAt ?? (status === "interrupted" ? createdAt : 0);

/** Returns the latest answer of each chat, by the chat's id. */
export function latestAnswers(tasks: Record<string, Task>): Record<string, Task> {
  const latest: Record<string, Task> = {};
  for (const task of Object.values(tasks)) {
    if (!isOver(task) || !isShown(task) || !endOf(task) || task.status === "cancelled") continue;
    const chat = chatOf(task);
    if (!latest[chat] || endOf(task) >= endOf(latest[chat])) latest[chat] = task;
  }
  return latest;
}

export function isNew(looks: Looks | undefined, chat: string, answer: Task | undefined): boolean {
  if (!looks || !answer || !endOf(answer)) return false;
  const seen = looks.runs?.[chat];
  // Two answers can end within the same second.
  if (seen) return answer.id !== seen && endOf(answer) >= looks.looked[chat]!;
  return endOf(answer) > (looks.looked[chat] ?? looks.since);
}

/**
 * Marks an answer as seen. If there are too many entries, the oldest are removed, and everything up to their time
 * counts as seen.
 */
export function withLook({ since, looked, runs }: Looks, chat: string, answer: Task): Looks {
  const entries = Object.entries({ ...looked, [chat]: endOf(answer) }).sort(([, left], [, right]) => right - left);
  const forgotten = entries.splice(most);
  const seen = { ...runs, [chat]: answer.id };
  for (const [gone] of forgotten) delete seen[gone];
  return {
    since: Math.max(since, ...forgotten.map(([, at]) => at)),
    looked: Object.fromEntries(entries),
    runs: seen,
  };
}

/**
 * Returns a state in which everything before this moment is seen. Excludes the current second, since times are whole
 * seconds and another answer can end within it.
 */
const everything = (): Looks => ({ since: Math.floor(Date.now() / 1000) - 1, looked: {} });

export function useLooks(): Looks | undefined {
  const looks = useKept("conversations");
  useEffect(() => {
    if (!interfaceState.get().conversations) changeKept("conversations", (looks) => looks ?? everything());
  }, []);
  return looks;
}

/** Marks the chat's latest answer as seen as soon as the window has the focus. */
export function useLook(chat: string) {
  const looks = useKept("conversations");
  const answer = useWorkspace(({ tasks }) => latestAnswers(tasks)[chat]);
  const news = isNew(looks, chat, answer);
  useEffect(() => {
    if (!news || !answer) return;
    const look = () =>
      document.hasFocus() && changeKept("conversations", (looks) => withLook(looks ?? everything(), chat, answer));
    look();
    window.addEventListener("focus", look);
    return () => window.removeEventListener("focus", look);
  }, [chat, news, answer]);
}

/** Returns the schedules with unread reports, which no list of chats shows. */
export function useUnreadReports(): readonly string[] {
  const looks = useLooks();
  return useWorkspace(({ settings, tasks }) =>
    settings
      .filter(({ id, lastResult }) => id.startsWith("schedule:") && lastResult === "reported")
      .filter(({ conversationId, lastTaskId }) => isNew(looks, String(conversationId), tasks[String(lastTaskId)]))
      .map(({ id }) => id),
  );
}
