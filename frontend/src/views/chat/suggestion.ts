import { wayOn } from "../../frame/place";
import { giveTask } from "./sending";

/** Hands the agent what it has suggested, in a chat of its own: suggestions come again into the one they stand in. */
export async function takeSuggestion(agentId: string, projectId: string, text: string) {
  const goOn = wayOn();
  goOn("chat", await giveTask(agentId, projectId, text));
}
