import { type Conversation, type Task, nameOf } from "../../bridge/records";
import type { Workspace } from "../../bridge/workspace";
import { t } from "../../texts";
import { sourceName } from "../import/words";
import { isSchedule } from "../schedules/schedules";
import { aboutOf } from "../work/runs";

/** Returns a chat's title: the name of its schedule if it contains reports, the first request if it has no name. */
export function titleOf(chat: Pick<Conversation, "title" | "organization">, first?: Task, schedule?: string): string {
  if (schedule && !chat.organization.title) return schedule;
  return nameOf(chat) || (first ? aboutOf(first, undefined) : t("New chat", "Nový chat"));
}

/** Returns the name of the schedule that reports in the chat. */
export const scheduleIn = ({ settings }: Workspace, chat: string): string | undefined =>
  settings.filter(isSchedule).find(({ conversationId }) => conversationId === chat)?.name;

/** Returns the name of the service from which a chat was imported, undefined for other chats. */
export const sourceOf = ({ type, provider }: Conversation) => (type === "imported" ? sourceName(provider) : undefined);
