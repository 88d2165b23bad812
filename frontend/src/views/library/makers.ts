import type { Agent } from "../../bridge/records";
import { useWorkspace } from "../../bridge/workspace";
import type { Copy, Job } from "./media";

/** The agent that has made it, or has asked for it. What the person gave an agent in a chat is still theirs. */
export const useMaker = (made?: Partial<Copy> | Job): Agent | undefined =>
  useWorkspace(({ agents, tasks }) => {
    if (made && "chatMedia" in made && made.chatMedia && !made.mediaJobId) return undefined;
    const id = made?.agentId ?? tasks[made?.runId ?? ""]?.agentId;
    return id ? agents.find((agent) => agent.id === id) : undefined;
  });
