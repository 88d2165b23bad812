import { type Conversation, type Task, nameOf } from "../../bridge/records";
import type { Workspace } from "../../bridge/workspace";
import { t } from "../../texts";
import { sourceName } from "../import/words";
import { isSchedule } from "../schedules/schedules";
import { aboutOf } from "../work/runs";

/** The reports of a schedule stand under its name. A chat without a name goes by what was asked first. */
export function titleOf(chat: Pick<Conversation, "title" | "organization">, first?: Task, schedule?: string): string {
  if (schedule && !chat.organization.title) return schedule;
  return nameOf(chat) || (first ? aboutOf(first, undefined) : t("New chat", "Nový chat"));
}

/** The name of the schedule that reports in a chat. */
export const scheduleIn = ({ settings }: Workspace, chat: string): string | undefined =>
  settings.filter(isSchedule).find(({ conversationId }) => conversationId === chat)?.name;

/** Whose answers an imported chat holds. */
export const sourceOf = ({ type, provider }: Conversation) => (type === "imported" ? sourceName(provider) : undefined);
