import { useMemo } from "react";
import { type Task, nameOf } from "../../bridge/records";
import { useAnswer } from "../../bridge/useAnswer";
import { searchChats, useWorkspace } from "../../bridge/workspace";
import { isSchedule } from "../schedules/schedules";
import { aboutOf } from "./runs";

/** What the list of chats calls those that were used last, by their ids; nothing until it is known. */
export function useNames(): ReadonlyMap<string, string> | undefined {
  const { value, problem } = useAnswer(() => searchChats({ order: "used" }), []);
  return useMemo(
    () => (value || problem !== undefined ? new Map(value?.items.map((chat) => [chat.id, nameOf(chat)])) : undefined),
    [value, problem],
  );
}

/** The names of schedules: what they start goes by these, because the person may never have read what it asks for. */
export function useSchedules(): (id: string | null | undefined) => string | undefined {
  const schedules = useWorkspace(({ settings }) => settings.filter(isSchedule));
  return (id) => (id ? schedules.find((schedule) => schedule.id === id)?.name : undefined);
}

/** Names runs in lists and sentences, whatever page they stand on. */
export function useAbout(): (task: Task) => string {
  const names = useNames();
  const scheduled = useSchedules();
  return (task) => scheduled(task.scheduleId) || aboutOf(task, names);
}
