import { createPagedList } from "../../bridge/pagedList";
import type { Conversation } from "../../bridge/records";
import { useEffect } from "react";
import { call } from "../../bridge/call";
import { createStore, useStore } from "../../bridge/store";
import { searchChats, useWorkspace } from "../../bridge/workspace";

/** Filter for the list of chats. The names are those of the back end's search. */
export interface Filter {
  query?: string;
  agent?: string;
  project?: string;
  /** Only chats without a project. */
  unfiled?: boolean;
  account?: string;
  /** Only chats that were started within this number of days. */
  days?: string;
  archived?: boolean;
}

const dayBefore = (days: number) => new Date(Date.now() - days * 86_400_000).toISOString().slice(0, 10);

const toSearchQuery = ({ days, ...filter }: Filter) => ({
  ...filter,
  from: days && dayBefore(Number(days)),
  order: "used",
});

export const {
  listing,
  show: showChats,
  reload: reloadChats,
  setFilter: filterChats,
} = createPagedList<Conversation, Filter>({}, (asked) =>
  searchChats({ ...toSearchQuery(asked), lines: Boolean(asked.query) }),
);

/** Returns the ids of all chats in the list, in order. Includes those that are not loaded. */
export async function listAll(): Promise<readonly string[]> {
  const asked = { ...toSearchQuery(listing.get().filter), ids: true };
  return ((await searchChats(asked)) as unknown as { ids: string[] }).ids;
}

const reports = createStore<readonly string[]>([]);

/** Returns the ids of the chats that contain only reports of schedules and nothing written by the user. */
export function useReportChats(): readonly string[] {
  const runs = useWorkspace(({ tasks }) => Object.keys(tasks).length);
  useEffect(() => {
    call("todo_action", { action: "reportChats", payload: {} }).then(
      (chats) => reports.set(chats as string[]),
      () => undefined, // the list then includes them
    );
  }, [runs]);
  return useStore(reports);
}
