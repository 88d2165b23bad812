import { useEffect, useRef } from "react";
import { trackAddition } from "../../bridge/pendingAdditions";
import { toBase64 } from "../../bridge/base64";
import { call } from "../../bridge/call";
import { createStore, useStore } from "../../bridge/store";
import { useFileDrop } from "../../bridge/useFileDrop";
import { refreshWorkspace } from "../../bridge/workspace";
import { report } from "../../components/Toast";
import { formatList, formatNumber, t } from "../../texts";
import { explain } from "../../texts/problems";
import { addBytes, addFile } from "./media";
import { ensureProject } from "./project";

export interface FileToAdd {
  name: string;
  add: (project: string) => Promise<unknown>;
}

export interface AddFailure {
  name: string;
  reason: string;
}

const maxNames = 3;

/** Returns each reason once, with the names of the files to which it applies. */
export const describeFailures = (failures: AddFailure[]): string[] =>
  [...new Set(failures.map(({ reason }) => reason))].map((reason) => {
    const names = failures.filter((failure) => failure.reason === reason).map(({ name }) => name);
    const more = names.length - maxNames;
    const named = more > 1 ? [...names.slice(0, maxNames), t("{0} more", "Dalších: {0}", formatNumber(more))] : names;
    return t("{0}: {1}", "{0}: {1}", formatList(named), reason);
  });

// Stored outside of the component: adding continues while the user is on another page.
const progress = createStore<{ done: number; all: number } | undefined>(undefined);
const addProblems = createStore<string[]>([]);
/** Clears the reasons, since removing files can make room for others. */
export const clearAddProblems = () => addProblems.set([]);
let queue = Promise.resolve();
let isPageOpen = false;

async function addToProject(files: FileToAdd[], project: string) {
  const failures: AddFailure[] = [];
  addProblems.set([]);
  for (const [done, { name, add }] of files.entries()) {
    progress.set({ done, all: files.length });
    await add(project).catch((problem) => failures.push({ name, reason: explain(problem) }));
  }
  if (isPageOpen) addProblems.set(describeFailures(failures));
  else describeFailures(failures).forEach(report);
  await refreshWorkspace(); // the library has files now, so its page stays in the dock
}

/** Adds files from a dialog, from the clipboard, or dropped anywhere. A failed file doesn't stop the others. */
export function useAddFiles(project: string, chooseProject: (id: string) => void) {
  const adding = useStore(progress);
  const problems = useStore(addProblems);

  const addAll = (files: FileToAdd[]) => {
    const work = async () => {
      const projectId = await ensureProject(project);
      if (!project) chooseProject(projectId);
      await addToProject(files, projectId);
    };
    // Only at the start: while files are added, the user may open another project.
    if (project) chooseProject(project);
    queue = queue
      .then(() => trackAddition(work))
      .catch(report)
      .finally(() => progress.set(undefined));
  };

  const addPaths = (paths: string[]) => {
    if (paths.length === 0) return;
    addAll(paths.map((path) => ({ name: path.split("/").pop()!, add: (projectId) => addFile(projectId, path) })));
  };
  const over = useFileDrop(addPaths);

  // Pictures from other programs are not files yet. They arrive as DOM events.
  const latestAddAll = useRef(addAll);
  latestAddAll.current = addAll;
  useEffect(() => {
    const fromFile = (file: File): FileToAdd => ({
      name: file.name,
      add: async (projectId) => addBytes(projectId, file.name, await toBase64(file)),
    });
    const handleFiles = (event: Event, data: DataTransfer | null) => {
      const files = [...(data?.files ?? [])];
      if (files.length === 0 || document.querySelector("dialog[open], [inert]")) return;
      event.preventDefault();
      latestAddAll.current(files.map(fromFile));
    };
    const drop = (event: DragEvent) => handleFiles(event, event.dataTransfer);
    const paste = (event: ClipboardEvent) => handleFiles(event, event.clipboardData);
    const allow = (event: DragEvent) => event.dataTransfer?.types.includes("Files") && event.preventDefault();
    isPageOpen = true;
    document.addEventListener("dragover", allow);
    document.addEventListener("drop", drop);
    document.addEventListener("paste", paste);
    return () => {
      isPageOpen = false;
      addProblems.set([]);
      document.removeEventListener("dragover", allow);
      document.removeEventListener("drop", drop);
      document.removeEventListener("paste", paste);
    };
  }, []);

  const choose = async () => addPaths(await call("choose_files", { purpose: "media" }));
  return { adding, addProblems: problems, over, choose, addAll };
}
