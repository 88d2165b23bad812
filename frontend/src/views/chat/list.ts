import { createPagedList } from "../../bridge/pages";
import type { Conversation } from "../../bridge/records";
import { useEffect } from "react";
import { call } from "../../bridge/call";
import { createStore, useStore } from "../../bridge/store";
import { searchChats, useWorkspace } from "../../bridge/workspace";

/** What the list of chats shows; the names are those of the back end's search. */
export interface Filter {
  query?: string;
  agent?: string;
  project?: string;
  /** Only those in no project. */
  unfiled?: boolean;
  account?: string;
  /** Only those begun in so many days up to now. */
  days?: string;
  archived?: boolean;
}

const dayBefore = (days: number) => new Date(Date.now() - days * 86_400_000).toISOString().slice(0, 10);

const questionOf = ({ days, ...filter }: Filter) => ({
  ...filter,
  from: days && dayBefore(Number(days)),
  order: "used",
});

export const {
  listing,
  show: showChats,
  reload: reloadChats,
  choose: filterChats,
} = createPagedList<Conversation, Filter>({}, (asked) =>
  searchChats({ ...questionOf(asked), lines: Boolean(asked.query) }),
);

/** The ids of all that the list has, in its order, also of what was never fetched. */
export async function listAll(): Promise<readonly string[]> {
  const asked = { ...questionOf(listing.get().filter), ids: true };
  return ((await searchChats(asked)) as unknown as { ids: string[] }).ids;
}

const reports = createStore<readonly string[]>([]);

/** The chats that hold nothing but reports of schedules. One in which the person has written is among them no more. */
export function useReportChats(): readonly string[] {
  const runs = useWorkspace(({ tasks }) => Object.keys(tasks).length);
  useEffect(() => {
    call("todo_action", { action: "reportChats", payload: {} }).then(
      (chats) => reports.set(chats as string[]),
      () => undefined, // the list then shows them, too
    );
  }, [runs]);
  return useStore(reports);
}
