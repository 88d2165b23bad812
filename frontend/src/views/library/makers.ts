import type { Agent } from "../../bridge/records";
import { useWorkspace } from "../../bridge/workspace";

/** The agent that has made it, or has asked for it. */
export const useMaker = (made?: { agentId?: string; runId?: string | null }): Agent | undefined =>
  useWorkspace(({ agents, tasks }) => {
    const id = made?.agentId ?? tasks[made?.runId ?? ""]?.agentId;
    return id ? agents.find((agent) => agent.id === id) : undefined;
  });
