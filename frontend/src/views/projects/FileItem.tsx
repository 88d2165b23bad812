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
import { everybody, isDocument, letAgentsKnow } from "./documents";
import { type Entry, addFiles, askAbout, filesAction, openEntry, pathOf, places, wayInto } from "./files";
import css from "./files.module.css";

interface Props {
  project: string;
  entry: Entry;
}

const open = (project: string, entry: Entry) => {
  if (entry.bytes === undefined) go("projects", project || everybody, "files", ...wayInto(entry));
  else openEntry(pathOf(entry)).catch(report);
};

/** The text becomes the next file; what belongs to no project opens. */
const turnIntoText = (project: string, entry: Entry) =>
  writeDown(pathOf(entry), (text) =>
    project
      ? addFiles(project, entry.in.place === "own" ? entry.in.folder : "", [text])
      : call("open_local", { path: text }),
  );

function More({ project, entry }: Props) {
  const path = pathOf(entry);
  const text = useTranscription(path);
  const chat = entry.in.place === "chats" ? entry.in.folder.split("/")[0] : undefined;
  const items: (MenuItem | false)[] = [
    {
      label: t("Ask about it", "Zeptat se na to"),
      icon: MessageCircleQuestion,
      onChoose: () => askAbout(project, path),
    },
    entry.bytes !== undefined &&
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
            onChoose: () => void turnIntoText(project, entry),
          }),
    {
      label: t("Show in its folder", "Ukázat ve složce"),
      icon: FolderOpen,
      onChoose: () => filesAction("reveal", { path }),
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

/** Where it lies, for lists that gather from several folders. */
const placeOf = ({ in: { place, folder, title } }: Entry) =>
  place === "chats" ? title || places.chats() : [places[place](), ...folder.split("/")].filter(Boolean).join(" › ");

export const FileRow = memo(function FileRow({ project, entry, placed }: Props & { placed?: boolean }) {
  useMinute();
  const text = useTranscription(pathOf(entry));
  const size = entry.bytes === undefined ? "" : formatBytes(entry.bytes);
  return (
    <Row
      leading={<FileIcon name={entry.name} folder={entry.bytes === undefined} />}
      title={entry.name}
      detail={text ? tellProgress(text) : placed && placeOf(entry)}
      trailing={[size, formatAgo(entry.changed)].filter(Boolean).join(" · ")}
      actions={<More project={project} entry={entry} />}
      onPress={() => open(project, entry)}
    />
  );
});

/** A picture in small, asked for once the tile stays in view for a moment. */
function Look({ entry }: { entry: Entry }) {
  const [source, setSource] = useState<string>();
  const path = isPicture(entry.name) ? pathOf(entry) : undefined;
  useEffect(() => {
    if (!path) return;
    let gone = false;
    const timer = setTimeout(async () => {
      const data = await filesAction("preview", { path }).catch(() => null);
      if (data && !gone) setSource(`data:image/jpeg;base64,${data}`);
    }, 120);
    return () => {
      gone = true;
      clearTimeout(timer);
    };
  }, [path]);
  return source ? <img src={source} alt="" /> : <FileIcon name={entry.name} folder={entry.bytes === undefined} />;
}

export function FileTile({ project, entry }: Props) {
  return (
    <div className={css.tile}>
      <button type="button" title={entry.name} onClick={() => open(project, entry)}>
        <span className={css.look}>
          <Look entry={entry} />
        </span>
        <span className={css.name}>{entry.name}</span>
      </button>
      <span className={css.more}>
        <More project={project} entry={entry} />
      </span>
    </div>
  );
}

/** The way into one of the project's other places. */
export function PlaceRow({ project, place }: { project: string; place: "work" | "chats" }) {
  return (
    <a className={css.place} href={address("projects", project || everybody, "files", place)}>
      {place === "chats" ? <MessagesSquare aria-hidden /> : <FolderOpen aria-hidden />}
      {places[place]()}
    </a>
  );
}
