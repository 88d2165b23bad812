import { call } from "../../bridge/call";
import { useAnswer } from "../../bridge/useAnswer";
import { FileChip } from "../../parts/FileChip";
import { type Files, isPicture } from "./files";

function Chip({ files, path }: { files: Files; path: string }) {
  const { value: picture } = useAnswer(
    async () => (isPicture(path) ? await call("image_preview", { path }).catch(() => null) : null),
    [path],
  );
  const fact = files.facts.get(path);
  return (
    <FileChip
      path={path}
      picture={picture ? `data:image/jpeg;base64,${picture}` : undefined}
      size={fact?.bytes}
      folder={fact?.kind === "folder"}
      onRemove={() => files.remove(path)}
    />
  );
}

/** What goes along with the next message. */
export const Attached = ({ files }: { files: Files }) =>
  files.paths.map((path) => <Chip key={path} {...{ files, path }} />);
