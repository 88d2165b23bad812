import { useMemo } from "react";
import { type Task, nameOf } from "../../bridge/records";
import { useAnswer } from "../../bridge/useAnswer";
import { searchChats, useWorkspace } from "../../bridge/workspace";
import { isSchedule } from "../schedules/schedules";
import { aboutOf } from "./runs";

/** Returns the names of the recently used chats by id, undefined until they are loaded. */
export function useNames(): ReadonlyMap<string, string> | undefined {
  const { value, problem } = useAnswer(() => searchChats({ order: "used" }), []);
  return useMemo(
    () => (value || problem !== undefined ? new Map(value?.items.map((chat) => [chat.id, nameOf(chat)])) : undefined),
    [value, problem],
  );
}

/** Returns a function for the names of schedules. Runs go by these, as the user may not know their request. */
export function useSchedules(): (id: string | null | undefined) => string | undefined {
  const schedules = useWorkspace(({ settings }) => settings.filter(isSchedule));
  return (id) => (id ? schedules.find((schedule) => schedule.id === id)?.name : undefined);
}

/** Returns a function that names a run, for lists and sentences on any page. */
export function useAbout(): (task: Task) => string {
  const names = useNames();
  const scheduled = useSchedules();
  return (task) => scheduled(task.scheduleId) || aboutOf(task, names);
}
