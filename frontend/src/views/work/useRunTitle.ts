import { useMemo } from "react";
import { type Task, chatTitle } from "../../bridge/records";
import { useAsync } from "../../bridge/useAsync";
import { searchChats, useWorkspace } from "../../bridge/workspace";
import { isSchedule } from "../schedules/schedules";
import { runTitle } from "./runs";

/** Returns the names of the recently used chats by id, undefined until they are loaded. */
export function useChatTitles(): ReadonlyMap<string, string> | undefined {
  const { value, problem } = useAsync(() => searchChats({ order: "used" }), []);
  return useMemo(
    () =>
      value || problem !== undefined ? new Map(value?.items.map((chat) => [chat.id, chatTitle(chat)])) : undefined,
    [value, problem],
  );
}

/** Returns a function for the names of schedules. Runs go by these, as the user may not know their request. */
export function useScheduleNames(): (id: string | null | undefined) => string | undefined {
  const schedules = useWorkspace(({ settings }) => settings.filter(isSchedule));
  return (id) => (id ? schedules.find((schedule) => schedule.id === id)?.name : undefined);
}

/** Returns a function that names a run, for lists and sentences on any page. */
export function useRunTitle(): (task: Task) => string {
  const names = useChatTitles();
  const scheduled = useScheduleNames();
  return (task) => scheduled(task.scheduleId) || runTitle(task, names);
}
