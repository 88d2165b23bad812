import { useEffect, useState } from "react";
import type { AskedAgent, Sender, Task } from "../../bridge/records";
import { isOver } from "../../bridge/runs";
import { loadRun, useWorkspace } from "../../bridge/workspace";
import { linkTo } from "../../frame/route";
import { Markdown } from "../../components/Markdown";
import { truncate, t } from "../../texts/index";
import { Face } from "../chat/Face";
import type { MessageSender } from "../chat/timeline";
import css from "./runResults.module.css";

function useSender({ agentId, agentName }: Pick<Sender, "agentId" | "agentName">) {
  const agent = useWorkspace(({ agents }) => agents.find(({ id }) => id === agentId));
  return { agent, name: truncate(agent?.name ?? agentName) };
}

/** Header of a message from another agent, with a link to its chat. */
export function SenderHeader({ from: { agent: sender, answers } }: { from: MessageSender }) {
  const { agent, name } = useSender(sender);
  return (
    <header>
      <Face agent={agent} size={26} />
      <strong>{name}</strong>
      <small>
        <a href={linkTo("chat", sender.conversationId)}>
          {answers
            ? t("answers from another chat", "odpovídá z jiného chatu")
            : t("asks from another chat", "ptá se z jiného chatu")}
        </a>
      </small>
    </header>
  );
}

/** Describes the progress of the other agent. */
function describeProgress(task: Task | undefined, name: string): string {
  switch (task?.status) {
    case undefined:
      return "";
    case "waiting-approval":
      return t("{0} is waiting for your approval to start.", "{0} čeká na vaše schválení, než začne.", name);
    case "completed":
      return t("{0} has answered.", "{0} má hotovo.", name);
    case "rejected":
      return t(
        "You didn't let {0} start, so there won't be an answer.",
        "Spuštění jste nepovolili, odpověď tedy nepřijde: {0}",
        name,
      );
    case "cancelled":
      return t(
        "You stopped {0}, so there won't be an answer.",
        "{0}: práci jste zastavili, odpověď tedy nepřijde.",
        name,
      );
    case "failed":
    case "interrupted":
    case "blocked":
      return t("{0} couldn't answer.", "Odpověď se nepovedla: {0}", name);
    default:
      return t("Waiting for {0}'s answer…", "Čeká se na odpověď: {0}…", name);
  }
}

function AgentQuestion({ asked }: { asked: AskedAgent }) {
  const { agent, name } = useSender(asked);
  const task = useWorkspace(({ tasks }) => tasks[asked.taskId]);
  const [whole, setWhole] = useState(false);
  useEffect(() => {
    // Old runs are not in the workspace until they are loaded.
    if (!task) loadRun(asked.taskId).catch(() => undefined);
  }, [asked.taskId, !task]);
  const waits = task?.status === "waiting-approval";
  return (
    <li data-waits={waits || undefined}>
      <Face agent={agent} size={26} working={task?.status === "running"} />
      <div>
        <button type="button" aria-expanded={whole} onClick={() => setWhole(!whole)}>
          {t("Asked {0}", "Otázka pro: {0}", name)}
        </button>
        <div data-cut={!whole || undefined}>
          <Markdown text={asked.message} />
        </div>
        {asked.file && <small>{asked.file.split("/").pop()}</small>}
        <p role="status">
          {describeProgress(task, name)}{" "}
          {task && (waits || !isOver(task)) && (
            <a href={linkTo("chat", asked.conversationId)}>
              {waits ? t("Decide", "Rozhodnout") : t("View", "Zobrazit")}
            </a>
          )}
        </p>
      </div>
    </li>
  );
}

/** The questions that the agent has asked others, with their progress. */
export function AskedAgents({ asked }: { asked: AskedAgent[] }) {
  return (
    <ul role="list" className={css.questions} aria-label={t("Questions to other agents", "Otázky ostatním agentům")}>
      {asked.map((one) => (
        <AgentQuestion key={one.taskId} asked={one} />
      ))}
    </ul>
  );
}
