import {
  BookOpenText,
  Ellipsis,
  FileText,
  FolderOpen,
  MessageCircleQuestion,
  MessagesSquare,
  Square,
} from "lucide-react";
import { memo, useEffect, useState } from "react";
import { call } from "../../bridge/call";
import { isRecording, stopWritingDown, useTranscription, writeDown } from "../../bridge/recordings";
import { address, go } from "../../frame/place";
import { IconButton } from "../../parts/Button";
import { FileIcon } from "../../parts/FileChip";
import { Menu, type MenuItem } from "../../parts/Menu";
import { Row } from "../../parts/Row";
import { report } from "../../parts/Toast";
import { tellProgress } from "../../parts/WrittenDown";
import { formatAgo, formatBytes, t, useMinute } from "../../texts";
import { isPicture } from "../chat/files";
import { type Document, everybody, isDocument, letAgentsKnow, ownerIsGone } from "./documents";
import { type Entry, addFiles, askAbout, filesAction, openFile, pathOf, places, wayInto } from "./files";
import css from "./files.module.css";

interface Props {
  project: string;
  entry: Entry;
  /** Shows what agents know of a document. */
  onRead: (document: Document) => void;
}

const open = ({ project, entry, onRead }: Props) => {
  if (!entry.in) onRead(entry.document!);
  else if (entry.bytes === undefined) go("projects", project || everybody, "files", ...wayInto(entry.name, entry.in));
  else openFile(project, pathOf(entry)).catch(report);
};

/** Converts a recording to text and adds that to the project's files. Without a project, opens the text. */
const turnIntoText = (project: string, path: string, { place, folder }: NonNullable<Entry["in"]>) =>
  writeDown(path, (text) =>
    project
      ? place === "chats"
        ? addFiles(project, "all", "", [text])
        : addFiles(project, place, folder, [text])
      : call("open_local", { path: text }),
  );

function More({ project, entry, onRead }: Props) {
  const path = pathOf(entry);
  const text = useTranscription(path);
  const { document, in: folder } = entry;
  if (!folder) return null;
  const chat = folder.place === "chats" ? folder.folder.split("/")[0] : undefined;
  const items: (MenuItem | false)[] = [
    {
      label: t("Ask about it", "Zeptat se na to"),
      icon: MessageCircleQuestion,
      onChoose: () => askAbout(project, path),
    },
    document
      ? { label: t("What agents know", "Co agenti znají"), icon: BookOpenText, onChoose: () => onRead(document) }
      : entry.bytes !== undefined &&
        isDocument(entry.name) && {
          label: t("Let agents use it", "Zpřístupnit agentům"),
          icon: BookOpenText,
          onChoose: () => letAgentsKnow(project, [path]),
        },
    isRecording(entry.name) &&
      (text && text.problem === undefined
        ? { label: t("Stop", "Zastavit"), icon: Square, onChoose: () => stopWritingDown(path) }
        : {
            label: t("Turn it into text", "Převést na text"),
            icon: FileText,
            onChoose: () => void turnIntoText(project, path, folder),
          }),
    {
      label: t("Show in its folder", "Ukázat ve složce"),
      icon: FolderOpen,
      onChoose: () => filesAction("reveal", { projectId: project, path }),
    },
    chat !== undefined && {
      label: t("Open the chat", "Otevřít chat"),
      icon: MessagesSquare,
      onChoose: () => go("chat", chat),
    },
  ];
  return (
    <Menu placement="bottom-end" items={items.filter((item) => item !== false)}>
      <IconButton size="small" icon={Ellipsis} label={t("More for {0}", "Další možnosti: {0}", entry.name)} />
    </Menu>
  );
}

/** Returns the location of a file, for lists that contain several folders. */
function placeOf({ in: within }: Entry) {
  if (!within) return t("What agents know", "Co agenti znají");
  const { place, folder, title } = within;
  return place === "chats"
    ? title || places.chats()
    : [places[place](), ...folder.split("/")].filter(Boolean).join(" › ");
}

/** Marks a file or document in which agents find passages to quote. */
function KnownMark({ project, document }: { project: string; document: Document }) {
  return (
    <span className={css.known}>
      <BookOpenText aria-hidden />
      <span>{!project && document.projectId ? ownerIsGone() : t("Agents know it", "Agenti to znají")}</span>
    </span>
  );
}

export const FileRow = memo(function FileRow(props: Props & { placed?: boolean }) {
  const { project, entry, placed } = props;
  useMinute();
  const text = useTranscription(pathOf(entry));
  const size = entry.bytes === undefined ? "" : formatBytes(entry.bytes);
  return (
    <Row
      leading={<FileIcon name={entry.name} folder={entry.bytes === undefined} />}
      title={
        entry.document ? (
          <span className={css.named}>
            <span>{entry.name}</span> <KnownMark project={project} document={entry.document} />
          </span>
        ) : (
          entry.name
        )
      }
      detail={text ? tellProgress(text) : placed && placeOf(entry)}
      trailing={[size, entry.changed && formatAgo(entry.changed)].filter(Boolean).join(" · ")}
      actions={entry.in && <More {...props} />}
      onPress={() => open(props)}
    />
  );
});

/** Thumbnail of a picture, loaded once the tile has been visible for a moment. */
function Look({ project, entry }: Pick<Props, "project" | "entry">) {
  const [source, setSource] = useState<string>();
  const path = entry.in && isPicture(entry.name) ? pathOf(entry) : undefined;
  useEffect(() => {
    if (!path) return;
    let gone = false;
    const timer = setTimeout(async () => {
      const data = await filesAction("preview", { projectId: project, path }).catch(() => null);
      if (data && !gone) setSource(`data:image/jpeg;base64,${data}`);
    }, 120);
    return () => {
      gone = true;
      clearTimeout(timer);
    };
  }, [project, path]);
  return source ? <img src={source} alt="" /> : <FileIcon name={entry.name} folder={entry.bytes === undefined} />;
}

export function FileTile(props: Props) {
  const { project, entry } = props;
  return (
    <div className={css.tile}>
      <button type="button" title={entry.name} onClick={() => open(props)}>
        <span className={css.look}>
          <Look project={project} entry={entry} />
        </span>
        <span className={css.name}>{entry.name}</span>
        {entry.document && <KnownMark project={project} document={entry.document} />}
      </button>
      <span className={css.more}>
        <More {...props} />
      </span>
    </div>
  );
}

/** Link to the files that were sent with messages of the project. */
export function ChatFiles({ project }: { project: string }) {
  return (
    <a className={css.place} href={address("projects", project || everybody, "files", "chats")}>
      <MessagesSquare aria-hidden />
      {places.chats()}
    </a>
  );
}
