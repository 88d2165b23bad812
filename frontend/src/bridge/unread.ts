import { useEffect } from "react";
import { type StoredValues, changeStoredValue, interfaceState, useStoredValue } from "./interfaceState";
import type { Task } from "./records";
import { chatOf, isOver, isShown } from "./runs";
import { useWorkspace } from "./workspace";

type SeenState = StoredValues["conversations"];

const maxSeen = 300;

/** Returns when a run ended. A run interrupted by a crash has no end time, so its creation time is used. */
const endTimeOf = ({ status, createdAt, finishedAt }: Task) => finishedAt ?? (status === "interrupted" ? createdAt : 0);

/** Returns the latest answer of each chat, by the chat's id. */
export function latestAnswers(tasks: Record<string, Task>): Record<string, Task> {
  const latest: Record<string, Task> = {};
  for (const task of Object.values(tasks)) {
    if (!isOver(task) || !isShown(task) || !endTimeOf(task) || task.status === "cancelled") continue;
    const chat = chatOf(task);
    if (!latest[chat] || endTimeOf(task) >= endTimeOf(latest[chat])) latest[chat] = task;
  }
  return latest;
}

export function isUnread(seenState: SeenState | undefined, chat: string, answer: Task | undefined): boolean {
  if (!seenState || !answer || !endTimeOf(answer)) return false;
  const seen = seenState.runs?.[chat];
  // Two answers can end within the same second.
  if (seen) return answer.id !== seen && endTimeOf(answer) >= seenState.looked[chat]!;
  return endTimeOf(answer) > (seenState.looked[chat] ?? seenState.since);
}

/**
 * Marks an answer as seen. If there are too many entries, the oldest are removed, and everything up to their time
 * counts as seen.
 */
export function withSeenAnswer({ since, looked, runs }: SeenState, chat: string, answer: Task): SeenState {
  const entries = Object.entries({ ...looked, [chat]: endTimeOf(answer) }).sort(([, left], [, right]) => right - left);
  const removed = entries.splice(maxSeen);
  const seen = { ...runs, [chat]: answer.id };
  for (const [gone] of removed) delete seen[gone];
  return {
    since: Math.max(since, ...removed.map(([, at]) => at)),
    looked: Object.fromEntries(entries),
    runs: seen,
  };
}

/**
 * Returns a state in which everything before this moment is seen. Excludes the current second, since times are whole
 * seconds and another answer can end within it.
 */
const allSeen = (): SeenState => ({ since: Math.floor(Date.now() / 1000) - 1, looked: {} });

export function useSeenState(): SeenState | undefined {
  const seenState = useStoredValue("conversations");
  useEffect(() => {
    if (!interfaceState.get().conversations) changeStoredValue("conversations", (seenState) => seenState ?? allSeen());
  }, []);
  return seenState;
}

/** Marks the chat's latest answer as seen as soon as the window has the focus. */
export function useMarkAsSeen(chat: string) {
  const seenState = useStoredValue("conversations");
  const answer = useWorkspace(({ tasks }) => latestAnswers(tasks)[chat]);
  const hasUnread = isUnread(seenState, chat, answer);
  useEffect(() => {
    if (!hasUnread || !answer) return;
    const markAsSeen = () =>
      document.hasFocus() &&
      changeStoredValue("conversations", (seenState) => withSeenAnswer(seenState ?? allSeen(), chat, answer));
    markAsSeen();
    window.addEventListener("focus", markAsSeen);
    return () => window.removeEventListener("focus", markAsSeen);
  }, [chat, hasUnread, answer]);
}

/** Returns the schedules with unread reports, which no list of chats shows. */
export function useUnreadReports(): readonly string[] {
  const seenState = useSeenState();
  return useWorkspace(({ settings, tasks }) =>
    settings
      .filter(({ id, lastResult }) => id.startsWith("schedule:") && lastResult === "reported")
      .filter(({ conversationId, lastTaskId }) =>
        isUnread(seenState, String(conversationId), tasks[String(lastTaskId)]),
      )
      .map(({ id }) => id),
  );
}
