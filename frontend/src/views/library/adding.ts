import { useEffect, useRef } from "react";
import { untilAdded } from "../../bridge/adding";
import { toBase64 } from "../../bridge/base64";
import { call } from "../../bridge/call";
import { createStore, useStore } from "../../bridge/store";
import { useFileDrop } from "../../bridge/useFileDrop";
import { refreshWorkspace } from "../../bridge/workspace";
import { report } from "../../parts/Toast";
import { formatList, formatNumber, t } from "../../texts";
import { explain } from "../../texts/problems";
import { addBytes, addFile } from "./media";
import { projectFor } from "./project";

export interface Given {
  name: string;
  add: (project: string) => Promise<unknown>;
}

export interface Failure {
  name: string;
  words: string;
}

const mostNames = 3;

/** Returns each reason once, with the names of the files to which it applies. */
export const reasons = (failures: Failure[]): string[] =>
  [...new Set(failures.map(({ words }) => words))].map((words) => {
    const names = failures.filter((failure) => failure.words === words).map(({ name }) => name);
    const more = names.length - mostNames;
    const named = more > 1 ? [...names.slice(0, mostNames), t("{0} more", "Dalších: {0}", formatNumber(more))] : names;
    return t("{0}: {1}", "{0}: {1}", formatList(named), words);
  });

// Stored outside of the component: adding continues while the user is on another page.
const progress = createStore<{ done: number; all: number } | undefined>(undefined);
const leftOut = createStore<string[]>([]);
/** Clears the reasons, since removing files can make room for others. */
export const forgetLeftOut = () => leftOut.set([]);
let queue = Promise.resolve();
let isOpen = false;

async function bring(files: Given[], project: string) {
  const failures: Failure[] = [];
  leftOut.set([]);
  for (const [done, { name, add }] of files.entries()) {
    progress.set({ done, all: files.length });
    await add(project).catch((problem) => failures.push({ name, words: explain(problem) }));
  }
  if (isOpen) leftOut.set(reasons(failures));
  else reasons(failures).forEach(report);
  await refreshWorkspace(); // the library has files now, so its page stays in the dock
}

/** Adds files from a dialog, from the clipboard, or dropped anywhere. A failed file doesn't stop the others. */
export function useAdding(project: string, chooseProject: (id: string) => void) {
  const adding = useStore(progress);
  const problems = useStore(leftOut);

  const addAll = (files: Given[]) => {
    const work = async () => {
      const home = await projectFor(project);
      if (!project) chooseProject(home);
      await bring(files, home);
    };
    // Only at the start: while files are added, the user may open another project.
    if (project) chooseProject(project);
    queue = queue
      .then(() => untilAdded(work))
      .catch(report)
      .finally(() => progress.set(undefined));
  };

  const addPaths = (paths: string[]) => {
    if (paths.length === 0) return;
    addAll(paths.map((path) => ({ name: path.split("/").pop()!, add: (home) => addFile(home, path) })));
  };
  const over = useFileDrop(addPaths);

  // Pictures from other programs are not files yet. They arrive as DOM events.
  const take = useRef(addAll);
  take.current = addAll;
  useEffect(() => {
    const bytes = (file: File): Given => ({
      name: file.name,
      add: async (home) => addBytes(home, file.name, await toBase64(file)),
    });
    const receive = (event: Event, data: DataTransfer | null) => {
      const files = [...(data?.files ?? [])];
      if (files.length === 0 || document.querySelector("dialog[open], [inert]")) return;
      event.preventDefault();
      take.current(files.map(bytes));
    };
    const drop = (event: DragEvent) => receive(event, event.dataTransfer);
    const paste = (event: ClipboardEvent) => receive(event, event.clipboardData);
    const allow = (event: DragEvent) => event.dataTransfer?.types.includes("Files") && event.preventDefault();
    isOpen = true;
    document.addEventListener("dragover", allow);
    document.addEventListener("drop", drop);
    document.addEventListener("paste", paste);
    return () => {
      isOpen = false;
      leftOut.set([]);
      document.removeEventListener("dragover", allow);
      document.removeEventListener("drop", drop);
      document.removeEventListener("paste", paste);
    };
  }, []);

  const choose = async () => addPaths(await call("choose_files", { purpose: "media" }));
  return { adding, leftOut: problems, over, choose, addAll };
}
