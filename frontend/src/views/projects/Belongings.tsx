import { Customers } from "./Customers";
import { Documents } from "./Documents";
import { Files } from "./Files";
import { Remembered } from "./Remembered";

/** All that a project has beside its chats; without an id, what serves every project. */
export function Belongings({ project }: { project: string }) {
  return (
    <>
      <Files project={project} />
      <Documents project={project} />
      <Remembered project={project} />
      <Customers project={project} />
    </>
  );
}
