import type { Agent, Task } from "../../bridge/records";
import { useWorkspace } from "../../bridge/workspace";
import { t } from "../../texts";
import { aboutOf } from "../work/runs";
import css from "./chat.module.css";

/** What an agent does in another chat just now. */
export const useWorkElsewhere = (agent: Agent | undefined, chat: string): Task | undefined =>
  useWorkspace(({ tasks }) =>
    Object.values(tasks).find(
      ({ status, agentId, conversationId }) =>
        status === "running" && agent && agentId === agent.id && conversationId !== chat,
    ),
  );

interface Props {
  task: Task;
  name: string;
  waits: boolean;
  onChange: (waits: boolean) => void;
}

/** An agent does one thing after the other anyway; what builds on the first one needs that to succeed. */
export const After = ({ task, name, waits, onChange }: Props) => (
  <label className={css.after}>
    <input type="checkbox" checked={waits} onChange={({ target }) => onChange(target.checked)} />
    {t(
      "Start only if {0} finishes this first: “{1}”",
      "Začít, jen když {0} nejdřív dokončí: „{1}“",
      name,
      aboutOf(task),
    )}
  </label>
);
