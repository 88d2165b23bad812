import { useMemo } from "react";
import { type Task, nameOf } from "../../bridge/records";
import { useAnswer } from "../../bridge/useAnswer";
import { searchChats } from "../../bridge/workspace";
import { aboutOf } from "./runs";

/** What the list of chats calls those that were used last, by their ids; nothing until it is known. */
export function useNames(): ReadonlyMap<string, string> | undefined {
  const { value, problem } = useAnswer(() => searchChats({ order: "used" }), []);
  return useMemo(
    () => (value || problem !== undefined ? new Map(value?.items.map((chat) => [chat.id, nameOf(chat)])) : undefined),
    [value, problem],
  );
}

/** Names runs in lists and sentences, whatever page they stand on. */
export function useAbout(): (task: Task) => string {
  const names = useNames();
  return (task) => aboutOf(task, names);
}
