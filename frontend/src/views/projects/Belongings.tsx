import { Customers } from "./Customers";
import { Files } from "./Files";
import { Remembered } from "./Remembered";

/** Everything that belongs to a project besides its chats. Without an id, everything that serves all projects. */
export function Belongings({ project, folder }: { project: string; folder?: string }) {
  return (
    <>
      <Files project={project} chosen={folder} />
      <Remembered project={project} />
      <Customers project={project} />
    </>
  );
}
