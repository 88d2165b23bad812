import { FileUp, FolderUp, Paperclip } from "lucide-react";
import { call } from "../../bridge/call";
import { attachFiles } from "../../bridge/drafts";
import { useAsync } from "../../bridge/useAsync";
import {
  removeTranscription,
  isRecordingFile,
  cancelTranscription,
  useTranscription,
} from "../../bridge/transcription";
import { navigate } from "../../frame/route";
import { IconButton } from "../../components/Button";
import { FileChip, fileName } from "../../components/FileChip";
import { Menu } from "../../components/Menu";
import { Problem } from "../../components/Page";
import { notify } from "../../components/Toast";
import { TranscribeButton } from "../../components/TranscribeButton";
import { counted, t } from "../../texts";
import css from "./chat.module.css";
import { type Attachments, isPictureFile, loadPreview } from "./attachments";

function Chip({ files, path }: { files: Attachments; path: string }) {
  const { value: picture } = useAsync(
    async () => (isPictureFile(path) ? await loadPreview(path, true).catch(() => null) : null),
    [path],
  );
  const fact = files.facts.get(path);
  return (
    <FileChip
      path={path}
      picture={picture ?? undefined}
      size={fact?.bytes}
      folder={fact?.kind === "folder"}
      onRemove={() => files.remove(path)}
    />
  );
}

/** Whether the transcript of a recording is attached. Its name begins with that of the recording. */
const hasTranscript = (files: Attachments, recording: string) => {
  const beginning = `${fileName(recording).replace(/\.[^.]+$/, "")} – `;
  return files.paths.some((path) => path.includes("/transcripts/") && fileName(path).startsWith(beginning));
};

function Recording({ files, path }: { files: Attachments; path: string }) {
  const work = useTranscription(path);
  // When the transcript is ready, the user may have left the page or sent the recording.
  const attach = (text: string) => {
    if (!attachFiles(files.draftKey, [text]).includes(path))
      notify(t("The text of {0} is ready", "{0}: text je hotový", fileName(path)), {
        label: t("Show", "Zobrazit"),
        run: () => (files.draftKey === "reception" ? navigate("reception") : navigate("chat", files.draftKey)),
      });
  };
  const remove = () => {
    files.remove(path);
    if (work?.problem !== undefined) removeTranscription(path);
    else if (work) void cancelTranscription(path);
  };
  return (
    <>
      <Chip files={{ ...files, remove }} path={path} />
      {!hasTranscript(files, path) && <TranscribeButton path={path} onText={attach} />}
    </>
  );
}

/** Number of files that are visible without scrolling. */
const inView = 3;

/** The files attached to the next message. */
export function AttachedFiles({ files }: { files: Attachments }) {
  const count = files.paths.length;
  return (
    <>
      <div className={css.attached}>
        {files.paths.map((path) =>
          isRecordingFile(path) ? (
            <Recording key={path} {...{ files, path }} />
          ) : (
            <Chip key={path} {...{ files, path }} />
          ),
        )}
      </div>
      {count > inView && (
        <small className={css.count}>
          {counted(count, ["{0} file", "{0} files"], ["{0} soubor", "{0} soubory", "{0} souborů"])}
        </small>
      )}
      {files.paths
        .filter((path) => files.facts.get(path)?.skipped)
        .map((path) => (
          <small key={path} className={css.count}>
            {t(
              "Part of “{0}” is left out: installed packages, builds, links or very large files.",
              "Část „{0}“ zůstane stranou: nainstalované balíčky, sestavené soubory, odkazy nebo velmi velké soubory.",
              fileName(path),
            )}
          </small>
        ))}
      {files.problem && <Problem problem={files.problem} />}
    </>
  );
}

/** Menu for attaching files and folders. They can also be dropped or pasted. */
export function AttachMenu({ files }: { files: Attachments }) {
  const chooseFolder = async () => {
    const path = await call("choose_file", { purpose: "folder" });
    if (path) files.add([path]);
  };
  return (
    <Menu
      placement="top-start"
      items={[
        {
          label: t("Files", "Soubory"),
          icon: FileUp,
          onChoose: async () => files.add(await call("choose_files", { purpose: "attachment" })),
        },
        { label: t("Folder", "Složka"), icon: FolderUp, onChoose: chooseFolder },
      ]}
    >
      <IconButton icon={Paperclip} label={t("Attach", "Přiložit")} />
    </Menu>
  );
}
