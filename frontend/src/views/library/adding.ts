import { useEffect, useRef, useState } from "react";
import { untilAdded } from "../../bridge/adding";
import { call } from "../../bridge/call";
import { useFileDrop } from "../../bridge/useFileDrop";
import { refreshWorkspace } from "../../bridge/workspace";
import { report } from "../../parts/Toast";
import { formatList, formatNumber, t } from "../../texts";
import { explain } from "../../texts/problems";
import { addBytes, addFile } from "./media";
import { projectFor } from "./project";

const inBase64 = (file: File) =>
  new Promise<string>((resolve, reject) => {
    const reader = new FileReader();
    reader.onload = () => resolve(String(reader.result).split(",")[1] ?? "");
    reader.onerror = () => reject(reader.error);
    reader.readAsDataURL(file);
  });

export interface Given {
  name: string;
  add: (project: string) => Promise<unknown>;
}

export interface Failure {
  name: string;
  words: string;
}

const mostNames = 3;

/** Each reason once, with the names of the files that it holds for. */
export const reasons = (failures: Failure[]): string[] =>
  [...new Set(failures.map(({ words }) => words))].map((words) => {
    const names = failures.filter((failure) => failure.words === words).map(({ name }) => name);
    const more = names.length - mostNames;
    const named = more > 0 ? [...names.slice(0, mostNames), t("{0} more", "Dalších: {0}", formatNumber(more))] : names;
    return `${formatList(named)}: ${words}`;
  });

/** Files come in by a dialog, by dropping them anywhere, or from the clipboard; a bad one keeps out no other. */
export function useAdding(project: string, chooseProject: (id: string) => void, reload: () => Promise<void>) {
  const [adding, setAdding] = useState<{ done: number; all: number }>();
  const [leftOut, setLeftOut] = useState<string[]>([]);
  const queue = useRef(Promise.resolve());
  const isOpen = useRef(false);

  const addAll = (files: Given[]) => {
    // Once only: while files come in, the person may look at another project.
    if (project) chooseProject(project);
    const work = async () => {
      const failures: Failure[] = [];
      setLeftOut([]);
      const home = await projectFor(project);
      if (!project) chooseProject(home);
      for (const [done, { name, add }] of files.entries()) {
        setAdding({ done, all: files.length });
        await add(home).catch((problem) => failures.push({ name, words: explain(problem) }));
        if (done % 10 === 0) void reload();
      }
      void reload();
      // Whoever looks at another page by now hears of it there.
      if (isOpen.current) setLeftOut(reasons(failures));
      else reasons(failures).forEach(report);
      await refreshWorkspace(); // from now on the page stays in the dock
    };
    queue.current = queue.current
      .then(() => untilAdded(work))
      .catch(report)
      .finally(() => setAdding(undefined));
  };

  const addPaths = (paths: string[]) => {
    if (paths.length === 0) return;
    addAll(paths.map((path) => ({ name: path.split("/").pop()!, add: (home) => addFile(home, path) })));
  };
  const over = useFileDrop(addPaths);

  // Pictures out of other programs are no files yet: those come as the page's own events.
  const take = useRef(addAll);
  take.current = addAll;
  useEffect(() => {
    const bytes = (file: File): Given => ({
      name: file.name,
      add: async (home) => addBytes(home, file.name, await inBase64(file)),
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
    isOpen.current = true;
    document.addEventListener("dragover", allow);
    document.addEventListener("drop", drop);
    document.addEventListener("paste", paste);
    return () => {
      isOpen.current = false;
      document.removeEventListener("dragover", allow);
      document.removeEventListener("drop", drop);
      document.removeEventListener("paste", paste);
    };
  }, []);

  const choose = async () => addPaths(await call("choose_files", { purpose: "media" }));
  return { adding, leftOut, over, choose, addAll };
}
