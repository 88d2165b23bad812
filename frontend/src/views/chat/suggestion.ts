import { wayOn } from "../../frame/place";
import { giveTask } from "./sending";

/** Gives the agent its own suggestion in a new chat, since the current one will get new suggestions. */
export async function takeSuggestion(agentId: string, projectId: string, text: string) {
  const goOn = wayOn();
  goOn("chat", await giveTask(agentId, projectId, text));
}
