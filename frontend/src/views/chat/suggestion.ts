import { wayOn } from "../../frame/place";
import { giveTask, openChat } from "./sending";

/** Hands the agent what it has suggested, in a chat of its own: suggestions come again into the one they stand in. */
export async function takeSuggestion(agentId: string, projectId: string, text: string) {
  const goOn = wayOn();
  const chat = await openChat(agentId, projectId, {});
  await giveTask(chat, { text, choice: {}, agentId });
  goOn("chat", chat.id);
}
