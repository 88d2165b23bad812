import { useState } from "react";
import { call } from "../../bridge/call";
import { pathExists } from "../../bridge/pathExists";
import type { StoredFile } from "../../bridge/records";
import { useAsync } from "../../bridge/useAsync";
import { Dialog } from "../../components/Dialog";
import { FileChip, fileName } from "../../components/FileChip";
import { Markdown } from "../../components/Markdown";
import { Picture } from "../../components/Picture";
import { report } from "../../components/Toast";
import css from "./chat.module.css";
import { isPictureFile, loadPreview } from "./attachments";

/** A file of an imported chat. Only its text, or only its name, is available. */
function ImportedFile({ name, text }: StoredFile) {
  const [open, setOpen] = useState(false);
  return (
    <>
      <FileChip path={name} onOpen={text ? () => setOpen(true) : undefined} />
      {open && (
        <Dialog wide title={name} onClose={() => setOpen(false)}>
          <Markdown keepLineBreaks text={text!} />
        </Dialog>
      )}
    </>
  );
}

const show = (path: string) => void call("reveal_attachment", { path }).catch(report);

/** A file that opens in its program, unless it was deleted. */
function StoredFileChip({ name, path, kind }: StoredFile & { path: string }) {
  const { value: gone } = useAsync(async () => !(await pathExists(path)), [path]);
  return (
    <FileChip
      path={name || path}
      folder={kind === "folder"}
      isDeleted={gone}
      onOpen={() => void call("open_local", { path }).catch(report)}
      onShow={() => show(path)}
    />
  );
}

/** The files of a message. Pictures are shown, other files open in their program. */
export function MessageFiles({ files }: { files: readonly StoredFile[] }) {
  if (files.length === 0) return null;
  return (
    <div className={css.files}>
      {files.map((file, index) => {
        const { name, path } = file;
        if (!path) return <ImportedFile key={index} {...file} />;
        const chip = <StoredFileChip key={path} {...file} path={path} />;
        return isPictureFile(path) ? (
          <Picture
            key={path}
            id={path}
            name={fileName(name || path)}
            load={() => loadPreview(path, true)}
            loadFullSize={() => loadPreview(path)}
            onShow={() => show(path)}
            fallback={chip}
          />
        ) : (
          chip
        );
      })}
    </div>
  );
}
