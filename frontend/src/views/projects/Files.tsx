import { FolderOpen, Plus } from "lucide-react";
import { useCallback, useEffect, useMemo, useState } from "react";
import { call } from "../../bridge/call";
import { useWrittenDown } from "../../bridge/recordings";
import { useAnswer } from "../../bridge/useAnswer";
import { useFileDrop } from "../../bridge/useFileDrop";
import { go } from "../../frame/place";
import { Button } from "../../parts/Button";
import { Problem, Section } from "../../parts/Page";
import { Working } from "../../parts/Progress";
import { t } from "../../texts";
import { DocumentText } from "./DocumentText";
import { ChatFiles, FileRow } from "./FileItem";
import { DeveloperTools, Repository } from "./Repository";
import { allOf } from "./Some";
import { type Document, everybody, letAgentsKnow, useDocuments } from "./documents";
import { type Order, type Place, addFiles, entriesOf, filesAction, pathOf, showFolder } from "./files";
import css from "./files.module.css";

/**
 * Returns a button for adding files, and whether files are dragged over the window, on which they can be dropped
 * anywhere. Only projects have files of their own. Those for all projects are documents, which agents read where they
 * are.
 */
export function useAdding(project: string, place: Place, folder: string, onAdded: () => unknown) {
  const add = async (paths: readonly string[]) => {
    if (!project) return letAgentsKnow("", paths);
    await addFiles(project, place, folder, paths);
    await onAdded();
  };
  const over = useFileDrop((paths) => project && void add(paths));
  const choose = async () => {
    const paths = await call("choose_files", { purpose: project ? "attachment" : "document" });
    if (paths.length > 0) await add(paths);
  };
  return {
    over: over && project !== "",
    button: (
      <Button size="small" icon={Plus} onPress={choose}>
        {project ? t("Add a file", "Přidat soubor") : t("Add a document", "Přidat dokument")}
      </Button>
    ),
  };
}

/** Reloads a list when the user returns to the window, and when a recording has been converted to text. */
function useReturn(reload: () => unknown) {
  const written = useWrittenDown();
  useEffect(() => {
    if (written > 0) void reload();
  }, [written]);
  useEffect(() => {
    const look = () => void reload();
    window.addEventListener("focus", look);
    return () => window.removeEventListener("focus", look);
  }, [reload]);
}

/**
 * Returns the contents of a project's folder, with what agents know of it. `all` is the whole project, in which names
 * can be searched.
 */
export function useFiles(project: string, place: Place, folder: string, order: Order, find = "") {
  const listing = useAnswer(
    async () => ({ ...(await filesAction("list", { projectId: project, place, folder, find })), find }),
    [project, place, folder, find],
  );
  const { known, problem: unread, reload: readAgain } = useDocuments(project);
  const { value } = listing;
  const entries = useMemo(() => {
    // Waits for both: documents that appear later would move the rows under the pointer.
    if (!value || (!known && unread === undefined)) return undefined;
    const isWhole = place === "all" || value.find !== "";
    return entriesOf(value, known ?? { own: [], shared: [] }, order, isWhole ? value.find : undefined);
  }, [value, known, unread, order, place]);
  const reload = useCallback(() => Promise.all([listing.reload(), readAgain()]), [listing.reload, readAgain]);
  useReturn(listing.reload);
  return { value, entries, problem: listing.problem ?? unread, reload };
}

/** Message for a missing folder, which the listing only reports as a flag. */
export const folderIsGone = "The project has no folder yet";

const shown = 6;

/** The latest files of a project and the documents that agents know, with a button that shows all. */
export function Files({ project, chosen }: { project: string; chosen?: string }) {
  const { value, entries, problem, reload } = useFiles(project, "all", "", "newest");
  const { over, button } = useAdding(project, "all", "", reload);
  const [read, setRead] = useState<Document>();
  const isEmpty = entries?.length === 0;
  const folder = value?.folders[0];
  return (
    <Section
      title={t("Files", "Soubory")}
      lead={chosen}
      actions={
        <>
          {project && folder && !value.gone && (
            <Button size="small" icon={FolderOpen} onPress={() => showFolder(project, folder)}>
              {t("File manager", "Správce souborů")}
            </Button>
          )}
          {chosen && value && !value.gone && <DeveloperTools folder={chosen} />}
          {!value?.gone && button}
        </>
      }
    >
      {problem !== undefined && <Problem problem={problem} onRetry={reload} />}
      {value?.gone && <Problem problem={folderIsGone} />}
      {!entries && problem === undefined && <Working small label={t("Searching…", "Hledá se…")} />}
      {(over || (isEmpty && !value?.gone)) && (
        <p className={css.drop} data-over={over || undefined}>
          {over
            ? t("Drop the files here", "Pusťte soubory sem")
            : project
              ? t("Drop files anywhere on this page.", "Pusťte soubory kamkoli na tuto stránku.")
              : t("PDF, Word, text, Markdown, CSV, JSON or HTML.", "PDF, Word, text, Markdown, CSV, JSON nebo HTML.")}
        </p>
      )}
      {entries && (!isEmpty || value?.chats) && (
        <div className={css.rows}>
          {entries.slice(0, shown).map((entry) => (
            <FileRow key={pathOf(entry)} project={project} entry={entry} onRead={setRead} />
          ))}
          {value?.chats && <ChatFiles project={project} />}
        </div>
      )}
      {entries && (!isEmpty || value?.chats) && (
        <Button size="small" onPress={() => go("projects", project || everybody, "files")}>
          {entries.length > shown ? allOf(entries.length) : t("Find a file", "Najít soubor")}
        </Button>
      )}
      {chosen && value && !value.gone && <Repository folder={chosen} />}
      {read && <DocumentText document={read} onClose={() => setRead(undefined)} />}
    </Section>
  );
}
