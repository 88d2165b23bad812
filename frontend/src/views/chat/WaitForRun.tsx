import { useMemo } from "react";
import type { Agent, Task } from "../../bridge/records";
import { useWorkspace } from "../../bridge/workspace";
import { truncate, t } from "../../texts";
import { useRunTitle } from "../work/useRunTitle";
import css from "./chat.module.css";

/**
 * Returns the run that the agent is working on in another chat, or the one for which the next message waits, even if
 * that has ended or failed meanwhile. Memoized, since it is called on every key press and a chat can have thousands of
 * runs.
 */
export function useRunInOtherChat(agent: Agent | undefined, chat: string, awaited = ""): Task | undefined {
  const tasks = useWorkspace(({ tasks }) => tasks);
  return useMemo(() => {
    if (!agent) return undefined;
    if (tasks[awaited]?.agentId === agent.id) return tasks[awaited];
    return Object.values(tasks).find(
      ({ status, agentId, conversationId }) => status === "running" && agentId === agent.id && conversationId !== chat,
    );
  }, [tasks, agent, chat, awaited]);
}

interface Props {
  task: Task;
  name: string;
  waits: boolean;
  onChange: (waits: boolean) => void;
}

/**
 * Option to start a message only if another run succeeds. An agent does one run at a time anyway, so this is for
 * messages that build on the result.
 */
export function WaitForRun({ task, name, waits, onChange }: Props) {
  const about = useRunTitle()(task);
  return (
    <label className={css.waitForRun}>
      <input type="checkbox" checked={waits} onChange={({ target }) => onChange(target.checked)} />
      {t(
        "Start only if {0} finishes this first: “{1}”",
        "Začít, jen když {0} nejdřív dokončí: „{1}“",
        truncate(name),
        truncate(about),
      )}
    </label>
  );
}
