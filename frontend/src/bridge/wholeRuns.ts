import { useEffect, useMemo } from "react";
import type { Task } from "./records";
import { createStore, useStore } from "./store";
import { workspaceCall } from "./workspace";

/** Runs that somebody has looked at, with all their words and steps. */
const whole = createStore<Record<string, Task>>({});
const kept = 40;

export async function loadWholeRun(id: string): Promise<Task> {
  const task = await workspaceCall("task", { id, trimmed: true });
  whole.set(({ [id]: _, ...others }) => ({
    ...Object.fromEntries(Object.entries(others).slice(1 - kept)),
    [id]: task,
  }));
  return task;
}

const wordsOf = ({
  prompt,
  chatPrompt,
  output,
  partialOutput,
  error,
  activity,
  attempts,
  askedAgents,
  savedNotes,
  postsLost,
  checks,
}: Task) => ({
  prompt,
  chatPrompt,
  output,
  partialOutput,
  error,
  activity,
  attempts,
  askedAgents,
  savedNotes,
  postsLost,
  checks,
});

/** The run with all that lists leave out of it. It comes when `shown`; until then the beginnings stand there. */
export function useWholeRun(task: Task, shown = true): Task {
  const known = useStore(whole, (all) => (all[task.id]?.status === task.status ? all[task.id] : undefined));
  const missing = shown && task.cut === true && !known;
  useEffect(() => {
    // A run that can't be read is shown as far as it is known.
    if (missing) loadWholeRun(task.id).catch(() => undefined);
  }, [missing, task.id]);
  return useMemo(() => {
    if (!task.cut || !known) return task;
    // The changes of a run are listed a moment after its end.
    const changes = (known.changes?.length ?? 0) < (task.changeCount ?? 0) ? task.changes : known.changes;
    return { ...task, ...wordsOf(known), changes, cut: false };
  }, [task, known]);
}
