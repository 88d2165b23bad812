import type { Agent } from "./records";
import { changeAgent, workspace } from "./workspace";

/** An agent's projects with this one, as the last: the first is where it works when nobody says otherwise. */
export const withProject = ({ projects = [] }: Pick<Agent, "projects">, id: string): string[] =>
  !id || projects.includes(id) ? projects : [...projects, id];

/** Agents see and finish the tasks of their own projects only, so whoever gets work in another one joins it. */
export async function joinProject(agentId: string, projectId: string): Promise<void> {
  const { agents, projects } = workspace.get();
  const agent = agents.find(({ id }) => id === agentId);
  if (!agent || agent.projects?.includes(projectId) || !projects.some(({ id }) => id === projectId)) return;
  await changeAgent(agentId, (stored) => ({ projects: withProject(stored, projectId) }));
}
