import type { Agent } from "./records";
import { changeAgent, workspace } from "./workspace";

/** Returns the agent's projects with this one added at the end. The first one is the default for its work. */
export const withProject = ({ projects = [] }: Pick<Agent, "projects">, id: string): string[] =>
  !id || projects.includes(id) ? projects : [...projects, id];

/**
 * Adds an agent to a project. Agents see and finish only the tasks of their own projects, so they join before they get
 * work in another one.
 */
export async function joinProject(agentId: string, projectId: string): Promise<void> {
  const { agents, projects } = workspace.get();
  const agent = agents.find(({ id }) => id === agentId);
  if (!agent || agent.projects?.includes(projectId) || !projects.some(({ id }) => id === projectId)) return;
  await changeAgent(agentId, (stored) => ({ projects: withProject(stored, projectId) }));
}
