import { useMemo } from "react";
import type { Agent, Task } from "../../bridge/records";
import { useWorkspace } from "../../bridge/workspace";
import { inShort, t } from "../../texts";
import { useAbout } from "../work/useAbout";
import css from "./chat.module.css";

/**
 * What an agent does in another chat just now, or what the next message was told to wait for: that may end, or fail,
 * while the person writes. A chat may have thousands of runs, and this is asked at each key.
 */
export function useWorkElsewhere(agent: Agent | undefined, chat: string, awaited = ""): Task | undefined {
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

/** An agent does one thing after the other anyway; what builds on the first one needs that to succeed. */
export function After({ task, name, waits, onChange }: Props) {
  const about = useAbout()(task);
  return (
    <label className={css.after}>
      <input type="checkbox" checked={waits} onChange={({ target }) => onChange(target.checked)} />
      {t(
        "Start only if {0} finishes this first: “{1}”",
        "Začít, jen když {0} nejdřív dokončí: „{1}“",
        inShort(name),
        inShort(about),
      )}
    </label>
  );
}
