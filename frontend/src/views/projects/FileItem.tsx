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
import { isRecordingFile, cancelTranscription, useTranscription, transcribe } from "../../bridge/transcription";
import { linkTo, navigate } from "../../frame/route";
import { IconButton } from "../../components/Button";
import { FileIcon } from "../../components/FileChip";
import { Menu, type MenuItem } from "../../components/Menu";
import { Row } from "../../components/Row";
import { report } from "../../components/Toast";
import { describeProgress } from "../../components/TranscribeButton";
import { formatAgo, formatBytes, t, useMinuteTick } from "../../texts";
import { isPictureFile } from "../chat/attachments";
import { type Document, noProject, isDocument, addDocuments, deletedProjectNote } from "./documents";
import { type Entry, addFiles, askAbout, filesAction, openFile, pathOf, places, folderRoute } from "./files";
import css from "./files.module.css";

interface Props {
  project: string;
  entry: Entry;
  /** Shows what agents know of a document. */
  onRead: (document: Document) => void;
}

const open = ({ project, entry, onRead }: Props) => {
  if (!entry.parent) onRead(entry.document!);
  else if (entry.bytes === undefined)
    navigate("projects", project || noProject, "files", ...folderRoute(entry.name, entry.parent));
  else openFile(project, pathOf(entry)).catch(report);
};

/** Converts a recording to text and adds that to the project's files. Without a project, opens the text. */
const transcribeToProject = (project: string, path: string, { place, folder }: NonNullable<Entry["parent"]>) =>
  transcribe(path, (text) =>
    project
      ? place === "chats"
        ? addFiles(project, "all", "", [text])
        : addFiles(project, place, folder, [text])
      : call("open_local", { path: text }),
  );

function More({ project, entry, onRead }: Props) {
  const path = pathOf(entry);
  const text = useTranscription(path);
  const { document, parent: folder } = entry;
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
          onChoose: () => addDocuments(project, [path]),
        },
    isRecordingFile(entry.name) &&
      (text && text.problem === undefined
        ? { label: t("Stop", "Zastavit"), icon: Square, onChoose: () => cancelTranscription(path) }
        : {
            label: t("Turn it into text", "Převést na text"),
            icon: FileText,
            onChoose: () => void transcribeToProject(project, path, folder),
          }),
    {
      label: t("Show in its folder", "Ukázat ve složce"),
      icon: FolderOpen,
      onChoose: () => filesAction("reveal", { projectId: project, path }),
    },
    chat !== undefined && {
      label: t("Open the chat", "Otevřít chat"),
      icon: MessagesSquare,
      onChoose: () => navigate("chat", chat),
    },
  ];
  return (
    <Menu placement="bottom-end" items={items.filter((item) => item !== false)}>
      <IconButton size="small" icon={Ellipsis} label={t("More for {0}", "Další možnosti: {0}", entry.name)} />
    </Menu>
  );
}

/** Returns the location of a file, for lists that contain several folders. */
function describeLocation({ parent }: Entry) {
  if (!parent) return t("What agents know", "Co agenti znají");
  const { place, folder, title } = parent;
  return place === "chats"
    ? title || places.chats()
    : [places[place](), ...folder.split("/")].filter(Boolean).join(" › ");
}

/** Marks a file or document in which agents find passages to quote. */
function KnownToAgentsBadge({ project, document }: { project: string; document: Document }) {
  return (
    <span className={css.knownToAgents}>
      <BookOpenText aria-hidden />
      <span>{!project && document.projectId ? deletedProjectNote() : t("Agents know it", "Agenti to znají")}</span>
    </span>
  );
}

export const FileRow = memo(function FileRow(props: Props & { showsLocation?: boolean }) {
  const { project, entry, showsLocation } = props;
  useMinuteTick();
  const text = useTranscription(pathOf(entry));
  const size = entry.bytes === undefined ? "" : formatBytes(entry.bytes);
  return (
    <Row
      leading={<FileIcon name={entry.name} folder={entry.bytes === undefined} />}
      title={
        entry.document ? (
          <span className={css.named}>
            <span>{entry.name}</span> <KnownToAgentsBadge project={project} document={entry.document} />
          </span>
        ) : (
          entry.name
        )
      }
      detail={text ? describeProgress(text) : showsLocation && describeLocation(entry)}
      trailing={[size, entry.changed && formatAgo(entry.changed)].filter(Boolean).join(" · ")}
      actions={entry.parent && <More {...props} />}
      onPress={() => open(props)}
    />
  );
});

/** Thumbnail of a picture, loaded once the tile has been visible for a moment. */
function Thumbnail({ project, entry }: Pick<Props, "project" | "entry">) {
  const [source, setSource] = useState<string>();
  const path = entry.parent && isPictureFile(entry.name) ? pathOf(entry) : undefined;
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
        <span className={css.thumbnail}>
          <Thumbnail project={project} entry={entry} />
        </span>
        <span className={css.name}>{entry.name}</span>
        {entry.document && <KnownToAgentsBadge project={project} document={entry.document} />}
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
    <a className={css.place} href={linkTo("projects", project || noProject, "files", "chats")}>
      <MessagesSquare aria-hidden />
      {places.chats()}
    </a>
  );
}
