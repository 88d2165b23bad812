import { FolderOpen, Plus } from "lucide-react";
import { useEffect, useMemo } from "react";
import { call } from "../../bridge/call";
import { useWrittenDown } from "../../bridge/recordings";
import { useAnswer } from "../../bridge/useAnswer";
import { useFileDrop } from "../../bridge/useFileDrop";
import { go } from "../../frame/place";
import { Button } from "../../parts/Button";
import { Problem, Section } from "../../parts/Page";
import { Working } from "../../parts/Progress";
import { t } from "../../texts";
import { FileRow, PlaceRow } from "./FileItem";
import { allOf } from "./Some";
import { everybody } from "./documents";
import { addFiles, entriesOf, filesAction, pathOf } from "./files";
import css from "./files.module.css";

/** The ways to add files: by a button, or dropped anywhere on the window. Only projects take them. */
export function useAdding(project: string, folder: string, onAdded: () => unknown) {
  const add = async (paths: readonly string[]) => {
    await addFiles(project, folder, paths);
    await onAdded();
  };
  const over = useFileDrop((paths) => project && void add(paths));
  const choose = async () => {
    const paths = await call("choose_files", { purpose: "attachment" });
    if (paths.length > 0) await add(paths);
  };
  return {
    over: over && project !== "",
    button: project !== "" && (
      <Button size="small" icon={Plus} onPress={choose}>
        {t("Add a file", "Přidat soubor")}
      </Button>
    ),
  };
}

/**
 * Brings a list up to date when the person comes back from another window, such as the file manager, and when a recording
 * has become a text.
 */
export function useReturn(reload: () => unknown) {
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

const shown = 6;

/** The latest of a project's files, and the ways to all of them. */
export function Files({ project }: { project: string }) {
  const { value, problem, reload } = useAnswer(
    () => filesAction("list", { projectId: project, latest: shown }),
    [project],
  );
  useReturn(reload);
  const entries = useMemo(() => value && entriesOf(value, "newest"), [value]);
  const { over, button } = useAdding(project, "", reload);
  const count = value?.folders[0]?.count ?? 0;
  const isEmpty = value && count === 0 && !value?.work && !value?.chats;
  return (
    <Section
      title={t("Files", "Soubory")}
      actions={
        <>
          {project && (
            <Button size="small" icon={FolderOpen} onPress={() => filesAction("openFolder", { projectId: project })}>
              {t("File manager", "Správce souborů")}
            </Button>
          )}
          {button}
        </>
      }
    >
      {problem !== undefined && <Problem problem={problem} onRetry={reload} />}
      {!value && problem === undefined && <Working small label={t("Searching…", "Hledá se…")} />}
      {(over || isEmpty) && (
        <p className={css.drop} data-over={over || undefined}>
          {over
            ? t("Drop the files here", "Pusťte soubory sem")
            : project
              ? t("Drop files anywhere on this page.", "Pusťte soubory kamkoli na tuto stránku.")
              : t("No file yet.", "Zatím žádný soubor.")}
        </p>
      )}
      {entries && !isEmpty && (
        <div className={css.rows}>
          {entries.map((entry) => (
            <FileRow key={pathOf(entry)} project={project} entry={entry} />
          ))}
          {value?.work && <PlaceRow project={project} place="work" />}
          {value?.chats && <PlaceRow project={project} place="chats" />}
        </div>
      )}
      {entries && !isEmpty && (
        <Button size="small" onPress={() => go("projects", project || everybody, "files")}>
          {count > shown ? allOf(count) : t("Find a file", "Najít soubor")}
        </Button>
      )}
    </Section>
  );
}
