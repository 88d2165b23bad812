import { counted, t } from "../../texts";
import type { Report, Source } from "./importing";

export const sources: Record<Source, () => string> = {
  openai: () => "ChatGPT",
  anthropic: () => "Claude",
  gemini: () => "Gemini",
  "claude-code": () => "Claude Code",
  codex: () => "Codex",
  tavrel: () => "Tavrel",
};

export const chatsText = (count: number) =>
  counted(count, ["{0} chat", "{0} chats"], ["{0} chat", "{0} chaty", "{0} chatů"]);

export const messagesText = (count: number) =>
  counted(count, ["{0} message", "{0} messages"], ["{0} zpráva", "{0} zprávy", "{0} zpráv"]);

export function reportText({ newConversations, newMessages, updatedMessages }: Report): string {
  if (newConversations + newMessages + updatedMessages === 0)
    return t("Everything in it was here already", "Všechno z něj už tu bylo");
  return [
    counted(
      newConversations,
      ["{0} new chat", "{0} new chats"],
      ["{0} nový chat", "{0} nové chaty", "{0} nových chatů"],
    ),
    counted(
      newMessages,
      ["{0} new message", "{0} new messages"],
      ["{0} nová zpráva", "{0} nové zprávy", "{0} nových zpráv"],
    ),
  ].join(" · ");
}
