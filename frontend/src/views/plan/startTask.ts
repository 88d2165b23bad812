import type { Agent } from "../../bridge/records";
import { type Todo, saveTodo } from "../../bridge/todos";
import { deferNavigation } from "../../frame/route";
import { t } from "../../texts";
import { assignTask } from "../chat/sendMessage";

/** Explains what happens to the tasks of agents. */
export const agentTasksInWords = () =>
  t(
    "Agents know their tasks in every chat, and begin when you let them.",
    "Agenti o svých úkolech vědí v každém chatu a začnou, až jim řeknete.",
  );

/**
 * Gives the task to the agent as the first message of a new chat, in which the user sees the result. The message begins
 * with the task itself, since lists only show its beginning.
 */
export async function startTask({ id, title, note, projectId }: Todo, agent: Agent) {
  const continueTo = deferNavigation();
  const request = t("Please do this task from our list.", "Udělej prosím tento úkol z našeho seznamu.");
  const chat = await assignTask(agent.id, projectId, [title, note, request].filter(Boolean).join("\n\n"), title);
  await saveTodo({ id, status: "doing" });
  continueTo("chat", chat);
}
