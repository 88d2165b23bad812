import type { Agent } from "../bridge/records";
import { useWorkspace } from "../bridge/workspace";
import { t } from "../texts";

interface Props {
  agent: Agent | undefined;
  projectId: string;
  className?: string;
}

/** Says that an agent joins a project with the work that it gets there. */
export function Joining({ agent, projectId, className }: Props) {
  const project = useWorkspace(({ projects }) => projects.find(({ id }) => id === projectId)?.name);
  if (!agent || !project || agent.projects?.includes(projectId)) return null;
  return (
    <p className={className}>
      {t("This adds {0} to the project “{1}”.", "{0} se tím připojí k projektu „{1}“.", agent.name, project)}
    </p>
  );
}
