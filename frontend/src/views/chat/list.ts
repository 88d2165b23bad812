import { createPagedList } from "../../bridge/pages";
import type { Conversation } from "../../bridge/records";
import { useEffect } from "react";
import { call } from "../../bridge/call";
import { createStore, useStore } from "../../bridge/store";
import { useWorkspace, workspaceCall } from "../../bridge/workspace";

/** What the list of chats shows; the names are those of the back end's search. */
export interface Filter {
  query?: string;
  agent?: string;
  project?: string;
  /** Only those in no project. */
  unfiled?: boolean;
  account?: string;
  from?: string;
  archived?: boolean;
}

export const {
  listing,
  show: showChats,
  reload: reloadChats,
  choose: filterChats,
} = createPagedList<Conversation, Filter>({}, (asked) =>
  workspaceCall("search", { ...asked, order: "used", lines: Boolean(asked.query), passOver: true }),
);

/** The ids of all that the list has, in its order, also of what was never fetched. */
export async function listAll(): Promise<readonly string[]> {
  const asked = { ...listing.get().filter, order: "used", passOver: true, ids: true };
  return ((await workspaceCall("search", asked)) as unknown as { ids: string[] }).ids;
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
