import type { Conversation, Task } from "../../bridge/records";
import { askedOf } from "../../bridge/runs";
import type { Workspace } from "../../bridge/workspace";
import { t } from "../../texts";
import { isSchedule } from "../schedules/schedules";

/** The back end's own name for a chat that has none yet. */
const unnamed = "New conversation";

type Named = Pick<Conversation, "title" | "organization">;

export const isNamed = ({ title, organization }: Named) => Boolean(organization.title || (title && title !== unnamed));

/** The reports of a schedule stand under its name. A chat without a name goes by what was asked first. */
export function titleOf(chat: Named, first?: Task, schedule?: string): string {
  if (schedule && !chat.organization.title) return schedule;
  if (isNamed(chat)) return chat.organization.title || chat.title;
  const asked = first && askedOf(first)?.trim().split("\n")[0];
  return asked || t("New chat", "Nový chat");
}

/** The name of the schedule that reports in a chat. */
export const scheduleIn = ({ settings }: Workspace, chat: string): string | undefined =>
  settings.filter(isSchedule).find(({ conversationId }) => conversationId === chat)?.name;
