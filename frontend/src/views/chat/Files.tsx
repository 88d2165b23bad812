import { useState } from "react";
import { call } from "../../bridge/call";
import { isThere } from "../../bridge/isThere";
import type { StoredFile } from "../../bridge/records";
import { useAnswer } from "../../bridge/useAnswer";
import { Dialog } from "../../parts/Dialog";
import { FileChip, fileName } from "../../parts/FileChip";
import { Markdown } from "../../parts/Markdown";
import { Picture } from "../../parts/Picture";
import { report } from "../../parts/Toast";
import css from "./chat.module.css";
import { isPicture, previewOf } from "./files";

/** A file of which an imported chat has the text, or no more than the name. */
function Mentioned({ name, text }: StoredFile) {
  const [open, setOpen] = useState(false);
  return (
    <>
      <FileChip path={name} onOpen={text ? () => setOpen(true) : undefined} />
      {open && (
        <Dialog wide title={name} onClose={() => setOpen(false)}>
          <Markdown typed text={text!} />
        </Dialog>
      )}
    </>
  );
}

const show = (path: string) => void call("reveal_attachment", { path }).catch(report);

/** Opens in its program, if it is still there. */
function Stored({ name, path, kind }: StoredFile & { path: string }) {
  const { value: gone } = useAnswer(async () => !(await isThere(path)), [path]);
  return (
    <FileChip
      path={name || path}
      folder={kind === "folder"}
      gone={gone}
      onOpen={() => void call("open_local", { path }).catch(report)}
      onShow={() => show(path)}
    />
  );
}

/** Files that went with a message: pictures are shown, the others open in their program. */
export function Files({ files }: { files: readonly StoredFile[] }) {
  if (files.length === 0) return null;
  return (
    <div className={css.files}>
      {files.map((file, index) => {
        const { name, path } = file;
        if (!path) return <Mentioned key={index} {...file} />;
        const chip = <Stored key={path} {...file} path={path} />;
        return isPicture(path) ? (
          <Picture
            key={path}
            id={path}
            name={fileName(name || path)}
            load={() => previewOf(path, true)}
            loadWhole={() => previewOf(path)}
            onShow={() => show(path)}
            instead={chip}
          />
        ) : (
          chip
        );
      })}
    </div>
  );
}
