import { FolderOpen, Plus } from "lucide-react";
import { useCallback, useEffect, useMemo, useState } from "react";
import { call } from "../../bridge/call";
import { useFinishedTranscriptionCount } from "../../bridge/transcription";
import { useAsync } from "../../bridge/useAsync";
import { useFileDrop } from "../../bridge/useFileDrop";
import { navigate } from "../../frame/route";
import { Button } from "../../components/Button";
import { Problem, Section } from "../../components/Page";
import { BusyIndicator } from "../../components/Progress";
import { t } from "../../texts";
import { DocumentText } from "./DocumentText";
import { ChatFiles, FileRow } from "./FileItem";
import { DeveloperTools, Repository } from "./Repository";
import { showAllLabel } from "./ShortList";
import { type Document, noProject, addDocuments, useDocuments } from "./documents";
import { type Order, type Place, addFiles, entriesOf, filesAction, pathOf, showFolder } from "./files";
import css from "./files.module.css";

/**
 * Returns a button for adding files, and whether files are dragged over the window, on which they can be dropped
 * anywhere. Only projects have files of their own. Those for all projects are documents, which agents read where they
 * are.
 */
export function useAddFiles(project: string, place: Place, folder: string, onAdded: () => unknown) {
  const add = async (paths: readonly string[]) => {
    if (!project) return addDocuments("", paths);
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
function useReloadOnReturn(reload: () => unknown) {
  const transcriptionCount = useFinishedTranscriptionCount();
  useEffect(() => {
    if (transcriptionCount > 0) void reload();
  }, [transcriptionCount]);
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
  const listing = useAsync(
    async () => ({ ...(await filesAction("list", { projectId: project, place, folder, find })), find }),
    [project, place, folder, find],
  );
  const { known, problem: documentsProblem, reload: reloadDocuments } = useDocuments(project);
  const { value } = listing;
  const entries = useMemo(() => {
    // Waits for both: documents that appear later would move the rows under the pointer.
    if (!value || (!known && documentsProblem === undefined)) return undefined;
    const isWhole = place === "all" || value.find !== "";
    return entriesOf(value, known ?? { own: [], shared: [] }, order, isWhole ? value.find : undefined);
  }, [value, known, documentsProblem, order, place]);
  const reload = useCallback(
    () => Promise.all([listing.reload(), reloadDocuments()]),
    [listing.reload, reloadDocuments],
  );
  useReloadOnReturn(listing.reload);
  return { value, entries, problem: listing.problem ?? documentsProblem, reload };
}

/** Message for a missing folder, which the listing only reports as a flag. */
export const missingFolder = "The project has no folder yet";

const shown = 6;

/** The latest files of a project and the documents that agents know, with a button that shows all. */
export function Files({ project, chosen }: { project: string; chosen?: string }) {
  const { value, entries, problem, reload } = useFiles(project, "all", "", "newest");
  const { over, button } = useAddFiles(project, "all", "", reload);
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
      {value?.gone && <Problem problem={missingFolder} />}
      {!entries && problem === undefined && <BusyIndicator small label={t("Searching…", "Hledá se…")} />}
      {(over || (isEmpty && !value?.gone)) && (
        <p className={css.emptyList} data-over={over || undefined}>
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
        <Button size="small" onPress={() => navigate("projects", project || noProject, "files")}>
          {entries.length > shown ? showAllLabel(entries.length) : t("Find a file", "Najít soubor")}
        </Button>
      )}
      {chosen && value && !value.gone && <Repository folder={chosen} />}
      {read && <DocumentText document={read} onClose={() => setRead(undefined)} />}
    </Section>
  );
}
