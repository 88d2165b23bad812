import { call } from "../../bridge/call";
import { useAnswer } from "../../bridge/useAnswer";
import { forgetTranscription, isRecording, stopWritingDown, useTranscription } from "../../bridge/recordings";
import { go } from "../../frame/place";
import { FileChip, fileName } from "../../parts/FileChip";
import { notify } from "../../parts/Toast";
import { WrittenDown } from "../../parts/WrittenDown";
import { t } from "../../texts";
import { type Files, attachTo, isPicture } from "./files";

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

/** The text of a recording is named after it. */
const hasText = (files: Files, recording: string) => {
  const beginning = `${fileName(recording).replace(/\.[^.]+$/, "")} – `;
  return files.paths.some((path) => path.includes("/transcripts/") && fileName(path).startsWith(beginning));
};

function Recording({ files, path }: { files: Files; path: string }) {
  const work = useTranscription(path);
  // The person may have gone elsewhere when it is done, or sent the recording already.
  const attach = (text: string) => {
    if (!attachTo(files.place, [text]).includes(path))
      notify(t("{0} is written down", "{0}: text je hotový", fileName(path)), {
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

/** What goes along with the next message. */
export const Attached = ({ files }: { files: Files }) =>
  files.paths.map((path) =>
    isRecording(path) ? <Recording key={path} {...{ files, path }} /> : <Chip key={path} {...{ files, path }} />,
  );
