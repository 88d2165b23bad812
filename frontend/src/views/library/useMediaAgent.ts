import type { Agent } from "../../bridge/records";
import { useWorkspace } from "../../bridge/workspace";
import type { LibraryCopy, Job } from "./media";

/** Returns the agent that made a file or requested it, undefined if the user gave it to an agent in a chat. */
export const useMediaAgent = (made?: Partial<LibraryCopy> | Job): Agent | undefined =>
  useWorkspace(({ agents, tasks }) => {
    if (made && "chatMedia" in made && made.chatMedia && !made.mediaJobId) return undefined;
    const id = made?.agentId ?? tasks[made?.runId ?? ""]?.agentId;
    return id ? agents.find((agent) => agent.id === id) : undefined;
  });
