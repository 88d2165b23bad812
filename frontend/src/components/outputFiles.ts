import { createContext } from "react";
import { call } from "../bridge/call";
import type { Task } from "../bridge/records";
import { report } from "./Toast";

/** Returns the files that a run has created or changed and that are in its folder now, with absolute paths. */
export function outputFiles(task: Task | undefined): { name: string; path: string }[] {
  if (!task?.workingFolderCanonical || task.pendingMerge || task.discarded || task.reverted) return [];
  return (task.changes ?? [])
    .filter(({ status }) => !status.startsWith("D"))
    .map(({ path }) => ({ name: path, path: `${task.workingFolderCanonical}/${path}` }));
}

export const openFile = (path: string) => void call("open_local", { path }).catch(report);
export const revealFile = (path: string) => void call("reveal_file", { path }).catch(report);

/** Finds the path of a file that a text mentions, among those that the run has created. */
export const FileFinderContext = createContext<(words: string) => string | undefined>(() => undefined);

export function createFileFinder(task: Task | undefined): (words: string) => string | undefined {
  const files = outputFiles(task);
  return (words) => {
    const name = words.replace(/^(file:\/\/|\.\/)/, "");
    const found = files.filter((file) => [file.path, file.name, file.name.split("/").pop()].includes(name));
    return found.length === 1 ? found[0]!.path : undefined;
  };
}
