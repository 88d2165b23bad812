import type { Agent } from "../bridge/records";
import { useWorkspace } from "../bridge/workspace";
import { truncate, t } from "../texts";

interface Props {
  agent: Agent | undefined;
  projectId: string;
  className?: string;
}

/** Returns a notice that giving work to the agent adds it to the project, undefined if it is already a member. */
export function useProjectJoinNotice(agent: Agent | undefined, projectId: string): string | undefined {
  const project = useWorkspace(({ projects }) => projects.find(({ id }) => id === projectId)?.name);
  if (!agent || !project || agent.projects?.includes(projectId)) return undefined;
  return t(
    "This adds {0} to the project “{1}”.",
    "{0} se tím připojí k projektu „{1}“.",
    truncate(agent.name),
    truncate(project),
  );
}

export function ProjectJoinNotice({ agent, projectId, className }: Props) {
  const words = useProjectJoinNotice(agent, projectId);
  return words ? <p className={className}>{words}</p> : null;
}
