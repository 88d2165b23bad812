import { Customers } from "./Customers";
import { Files } from "./Files";
import { Remembered } from "./Remembered";

/** All that a project has beside its chats; without an id, what serves every project. */
export function Belongings({ project, folder }: { project: string; folder?: string }) {
  return (
    <>
      <Files project={project} chosen={folder} />
      <Remembered project={project} />
      <Customers project={project} />
    </>
  );
}
