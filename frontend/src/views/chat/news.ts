import { useEffect } from "react";
import { changeKept, interfaceState, useKept } from "../../bridge/interfaceState";
import type { Task } from "../../bridge/records";
import { chatOf, isOver, isShown } from "../../bridge/runs";
import { useWorkspace } from "../../bridge/workspace";

/** When the person last looked at a chat with news. For the others only what ended after `since` is new. */
export interface Looks {
  since: number;
  looked: Record<string, number>;
}

const most = 300;
const now = () => Math.ceil(Date.now() / 1000);

/** When the latest answer of each chat came. */
export function latestAnswers(tasks: Record<string, Task>): Record<string, number> {
  const latest: Record<string, number> = {};
  for (const task of Object.values(tasks)) {
    if (!isOver(task) || !isShown(task) || !task.finishedAt || task.status === "cancelled") continue;
    const chat = chatOf(task);
    latest[chat] = Math.max(latest[chat] ?? 0, task.finishedAt);
  }
  return latest;
}

export const isNew = (looks: Looks | undefined, chat: string, answered = 0) =>
  looks !== undefined && answered > (looks.looked[chat] ?? looks.since);

/** What is known of earlier looks is forgotten step by step, and counts as one look at everything then. */
export function withLook(looks: Looks | undefined, chat: string, at: number): Looks {
  const { since, looked } = looks ?? { since: at, looked: {} };
  const entries = Object.entries({ ...looked, [chat]: at }).sort(([, left], [, right]) => right - left);
  const forgotten = entries.slice(most);
  return {
    since: Math.max(since, ...forgotten.map(([, at]) => at)),
    looked: Object.fromEntries(entries.slice(0, most)),
  };
}

export function useLooks(): Looks | undefined {
  const looks = useKept("conversations");
  useEffect(() => {
    if (!interfaceState.get().conversations)
      changeKept("conversations", (looks) => looks ?? { since: now(), looked: {} });
  }, []);
  return looks;
}

/** Notes that the person sees the chat's latest answer, as soon as they are in the window. */
export function useLook(chat: string) {
  const looks = useKept("conversations");
  const answered = useWorkspace(({ tasks }) => latestAnswers(tasks)[chat]);
  const news = isNew(looks, chat, answered);
  useEffect(() => {
    if (!news) return;
    const look = () => document.hasFocus() && changeKept("conversations", (looks) => withLook(looks, chat, now()));
    look();
    window.addEventListener("focus", look);
    return () => window.removeEventListener("focus", look);
  }, [chat, news]);
}
