import { CustomerQuotes } from "./CustomerQuotes";
import { Files } from "./Files";
import { ProjectMemory } from "./ProjectMemory";

/** Everything that belongs to a project besides its chats. Without an id, everything that serves all projects. */
export function ProjectContents({ project, folder }: { project: string; folder?: string }) {
  return (
    <>
      <Files project={project} chosen={folder} />
      <ProjectMemory project={project} />
      <CustomerQuotes project={project} />
    </>
  );
}
