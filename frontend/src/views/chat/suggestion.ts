import { deferNavigation } from "../../frame/route";
import { assignTask } from "./sendMessage";

/** Gives the agent its own suggestion in a new chat, since the current one will get new suggestions. */
export async function acceptSuggestion(agentId: string, projectId: string, text: string) {
  const continueTo = deferNavigation();
  continueTo("chat", await assignTask(agentId, projectId, text));
}
