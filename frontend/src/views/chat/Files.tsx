import { call } from "../../bridge/call";
import type { StoredFile } from "../../bridge/records";
import { FileChip, fileName } from "../../parts/FileChip";
import { Picture } from "../../parts/Picture";
import { report } from "../../parts/Toast";
import css from "./chat.module.css";
import { isPicture } from "./files";

const preview = async (path: string) => {
  const data = await call("image_preview", { path });
  return data && `data:image/jpeg;base64,${data}`;
};

/** Files that went with a message: pictures are shown, the others open in their program. */
export function Files({ files }: { files: readonly StoredFile[] }) {
  if (files.length === 0) return null;
  return (
    <div className={css.files}>
      {files.map(({ name, path, kind }) => {
        const chip = (
          <FileChip
            key={path}
            path={name || path}
            folder={kind === "folder"}
            onOpen={() => void call("open_local", { path }).catch(report)}
          />
        );
        return isPicture(path) ? (
          <Picture key={path} id={path} name={fileName(name || path)} load={() => preview(path)} instead={chip} />
        ) : (
          chip
        );
      })}
    </div>
  );
}
