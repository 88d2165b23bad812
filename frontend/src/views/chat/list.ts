import { createPagedList } from "../../bridge/pages";
import type { Conversation } from "../../bridge/records";
import { workspaceCall } from "../../bridge/workspace";

/** What the list of chats shows; the names are those of the back end's search. */
export interface Filter {
  query?: string;
  agent?: string;
  project?: string;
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
