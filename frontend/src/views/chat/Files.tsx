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

/** A file of an imported chat. Only its text, or only its name, is available. */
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

/** A file that opens in its program, unless it was deleted. */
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

/** The files of a message. Pictures are shown, other files open in their program. */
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
