import type { ViewProps } from "../../frame/page";
import { useAddFiles } from "./addFiles";
import { type Kind, kinds } from "./draft";
import { ConnectFolder } from "./ConnectFolder";
import { Editor } from "./Editor";
import { useLibrary } from "./media";
import { usePromotedProject } from "./project";
import { Tiles } from "./Tiles";
import css from "./library.module.css";

export default function Library({ rest: [what = "", ...ids] }: ViewProps) {
  const [project, chooseProject] = usePromotedProject();
  const { adding, addProblems, over, choose, addAll } = useAddFiles(project, chooseProject);
  const library = useLibrary(project, adding && Math.floor(adding.done / 10));
  if (what === "connect") return <ConnectFolder service={ids[0]} id={ids[1]} />;
  const pieces = ids.flatMap((id) => library.copies?.find((copy) => copy.id === id) ?? []);
  const isEditing = kinds.includes(what) && ids.length > 0;
  return (
    <div className={css.place} data-over={over || undefined}>
      {isEditing && !library.copies ? null : isEditing && pieces.length > 0 ? (
        <Editor key={`${what}/${ids.join("/")}`} kind={what as Kind} pieces={pieces} library={library} />
      ) : (
        <Tiles
          library={library}
          project={project}
          chooseProject={chooseProject}
          onFiles={choose}
          onAdd={addAll}
          adding={adding}
          addProblems={addProblems}
        />
      )}
    </div>
  );
}
