import type { Conversation, Task } from "../../bridge/records";
import { askedOf } from "../../bridge/runs";
import { t } from "../../texts";

/** The back end's own name for a chat that has none yet. */
const unnamed = "New conversation";

type Named = Pick<Conversation, "title" | "organization">;

export const isNamed = ({ title, organization }: Named) => Boolean(organization.title || (title && title !== unnamed));

/** A chat without a name goes by what was asked first. */
export function titleOf(chat: Named, first?: Task): string {
  if (isNamed(chat)) return chat.organization.title || chat.title;
  const asked = first && askedOf(first)?.trim().split("\n")[0];
  return asked || t("New chat", "Nový chat");
}
