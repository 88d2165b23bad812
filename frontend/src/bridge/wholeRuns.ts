import { useEffect, useMemo } from "react";
import type { Task } from "./records";
import { createStore, useStore } from "./store";
import { workspaceCall } from "./workspace";

/** Complete records of the runs that the user has looked at last. */
const whole = createStore<Record<string, Task>>({});
const maxCached = 40;

export async function loadWholeRun(id: string): Promise<Task> {
  const task = await workspaceCall("task", { id, trimmed: true });
  whole.set(({ [id]: _, ...others }) => ({
    ...Object.fromEntries(Object.entries(others).slice(1 - maxCached)),
    [id]: task,
  }));
  return task;
}

const pickTexts = ({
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

/** Returns the complete record of a run. It is loaded if `shown`; until then, this is the shortened one. */
export function useWholeRun(task: Task, shown = true): Task {
  const known = useStore(whole, (all) => (all[task.id]?.status === task.status ? all[task.id] : undefined));
  const missing = shown && task.cut === true && !known;
  useEffect(() => {
    // If the run can't be loaded, the shortened record stays.
    if (missing) loadWholeRun(task.id).catch(() => undefined);
  }, [missing, task.id]);
  return useMemo(() => {
    if (!task.cut || !known) return task;
    // A run's changes are listed shortly after its end, so `task` can be newer.
    const changes = (known.changes?.length ?? 0) < (task.changeCount ?? 0) ? task.changes : known.changes;
    return { ...task, ...pickTexts(known), changes, cut: false };
  }, [task, known]);
}
