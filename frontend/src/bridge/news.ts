import { useEffect } from "react";
import { type Kept, changeKept, interfaceState, useKept } from "./interfaceState";
import type { Task } from "./records";
import { chatOf, isOver, isShown } from "./runs";
import { useWorkspace } from "./workspace";

type Looks = Kept["conversations"];

const most = 300;

/** An answer that a crash cut off has no end of its own. */
const endOf = ({ status, createdAt, finishedAt }: Task) => finishedAt ?? (status === "interrupted" ? createdAt : 0);

/** The latest answer of each chat. */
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
  // Two answers may come within one second.
  if (seen) return answer.id !== seen && endOf(answer) >= looks.looked[chat]!;
  return endOf(answer) > (looks.looked[chat] ?? looks.since);
}

/** What is known of earlier looks is forgotten step by step, and counts as one look at everything then. */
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

/** All that was there before this moment. Times are whole seconds, and an answer may come within the same one. */
const everything = (): Looks => ({ since: Math.floor(Date.now() / 1000) - 1, looked: {} });

export function useLooks(): Looks | undefined {
  const looks = useKept("conversations");
  useEffect(() => {
    if (!interfaceState.get().conversations) changeKept("conversations", (looks) => looks ?? everything());
  }, []);
  return looks;
}

/** Notes that the person sees the chat's latest answer, as soon as they are in the window. */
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

/** The schedules that have reported since the person last read there: no list of chats shows that. */
export function useUnreadReports(): readonly string[] {
  const looks = useLooks();
  return useWorkspace(({ settings, tasks }) =>
    settings
      .filter(({ id, lastResult }) => id.startsWith("schedule:") && lastResult === "reported")
      .filter(({ conversationId, lastTaskId }) => isNew(looks, String(conversationId), tasks[String(lastTaskId)]))
      .map(({ id }) => id),
  );
}
