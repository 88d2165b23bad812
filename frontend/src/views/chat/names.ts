import { type Conversation, type Task, chatTitle } from "../../bridge/records";
import type { Workspace } from "../../bridge/workspace";
import { t } from "../../texts";
import { sourceName } from "../import/importTexts";
import { isSchedule } from "../schedules/schedules";
import { runTitle } from "../work/runs";

/** Returns a chat's title: the name of its schedule if it contains reports, the first request if it has no name. */
export function displayTitle(
  chat: Pick<Conversation, "title" | "organization">,
  first?: Task,
  schedule?: string,
): string {
  if (schedule && !chat.organization.title) return schedule;
  return chatTitle(chat) || (first ? runTitle(first, undefined) : t("New chat", "Nový chat"));
}

/** Returns the name of the schedule that reports in the chat. */
export const scheduleNameOf = ({ settings }: Workspace, chat: string): string | undefined =>
  settings.filter(isSchedule).find(({ conversationId }) => conversationId === chat)?.name;

/** Returns the name of the service from which a chat was imported, undefined for other chats. */
export const sourceOf = ({ type, provider }: Conversation) => (type === "imported" ? sourceName(provider) : undefined);
