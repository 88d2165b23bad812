import type { Agent } from "../../bridge/records";
import { type Todo, saveTodo } from "../../bridge/todos";
import { wayOn } from "../../frame/place";
import { t } from "../../texts";
import { giveTask } from "../chat/sending";

/** What it means that a task is an agent's. */
export const givingInWords = () =>
  t(
    "Agents know their tasks in every chat, and begin when you let them.",
    "Agenti o svých úkolech vědí v každém chatu a začnou, až jim řeknete.",
  );

/**
 * The agent gets the task as the first message of a new chat, where the person sees what comes of it. It begins with
 * what is to be done: by its beginning the message is known in lists.
 */
export async function letStart({ id, title, note, projectId }: Todo, agent: Agent) {
  const goOn = wayOn();
  const wish = t("Please do this task from our list.", "Udělej prosím tento úkol z našeho seznamu.");
  const chat = await giveTask(agent.id, projectId, [title, note, wish].filter(Boolean).join("\n\n"), title);
  await saveTodo({ id, status: "doing" });
  goOn("chat", chat);
}
