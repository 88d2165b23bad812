import { FileUp, FolderUp, Paperclip } from "lucide-react";
import { call } from "../../bridge/call";
import { attachTo } from "../../bridge/drafts";
import { useAnswer } from "../../bridge/useAnswer";
import { forgetTranscription, isRecording, stopWritingDown, useTranscription } from "../../bridge/recordings";
import { go } from "../../frame/place";
import { IconButton } from "../../parts/Button";
import { FileChip, fileName } from "../../parts/FileChip";
import { Menu } from "../../parts/Menu";
import { Problem } from "../../parts/Page";
import { notify } from "../../parts/Toast";
import { WrittenDown } from "../../parts/WrittenDown";
import { counted, t } from "../../texts";
import css from "./chat.module.css";
import { type Files, isPicture, previewOf } from "./files";

function Chip({ files, path }: { files: Files; path: string }) {
  const { value: picture } = useAnswer(
    async () => (isPicture(path) ? await previewOf(path, true).catch(() => null) : null),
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
const hasText = (files: Files, recording: string) => {
  const beginning = `${fileName(recording).replace(/\.[^.]+$/, "")} – `;
  return files.paths.some((path) => path.includes("/transcripts/") && fileName(path).startsWith(beginning));
};

function Recording({ files, path }: { files: Files; path: string }) {
  const work = useTranscription(path);
  // When the transcript is ready, the user may have left the page or sent the recording.
  const attach = (text: string) => {
    if (!attachTo(files.place, [text]).includes(path))
      notify(t("The text of {0} is ready", "{0}: text je hotový", fileName(path)), {
        label: t("Show", "Zobrazit"),
        run: () => (files.place === "reception" ? go("reception") : go("chat", files.place)),
      });
  };
  const remove = () => {
    files.remove(path);
    if (work?.problem !== undefined) forgetTranscription(path);
    else if (work) void stopWritingDown(path);
  };
  return (
    <>
      <Chip files={{ ...files, remove }} path={path} />
      {!hasText(files, path) && <WrittenDown path={path} onText={attach} />}
    </>
  );
}

/** Number of files that are visible without scrolling. */
const inView = 3;

/** The files attached to the next message. */
export function Attached({ files }: { files: Files }) {
  const count = files.paths.length;
  return (
    <>
      <div className={css.attached}>
        {files.paths.map((path) =>
          isRecording(path) ? <Recording key={path} {...{ files, path }} /> : <Chip key={path} {...{ files, path }} />,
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
export function Attach({ files }: { files: Files }) {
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
