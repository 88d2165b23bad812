import { useEffect } from "react";
import { createStore, useStore } from "../bridge/store";
import { type KeptFile, dropFile, keepFile, keptFiles } from "./keptFiles";
import { upload } from "./talk/computer";
import { Away } from "./talk/road";

export interface Chosen extends KeptFile {
  /** Ends its way to the computer. */
  stop: AbortController;
  /** How much of it has gone, from 0 to 1. */
  part: number;
  picture?: string;
  /** Why the computer doesn't take it. */
  problem?: unknown;
}

/** What was chosen, until a message has come with it: it stays while the person looks at something else. */
const chosen = createStore<Chosen[]>([]);

const note = (id: number, news: Partial<Chosen>) =>
  chosen.set((all) => all.map((one) => (one.id === id ? { ...one, ...news } : one)));

function take(files: KeptFile[]) {
  const fresh = files.map((one) => ({
    ...one,
    stop: new AbortController(),
    part: 0,
    picture: one.file.type.startsWith("image/") ? URL.createObjectURL(one.file) : undefined,
  }));
  chosen.set((all) => [...all, ...fresh]);
}

/** Ids tell when a file was chosen, or a little before. */
let latest = Date.now();

/** After two days the computer throws out what was not sent. */
const surelyThere = 86_400_000;
const kept = keptFiles().then((files) =>
  take(files.map((one) => (Date.now() - one.id < surelyThere ? one : { ...one, path: undefined }))),
);

/** One after the other: the computer takes two at once, from all phones together. */
let last: Promise<unknown> = Promise.resolve();
const ways = new Map<number, Promise<string>>();

/** Gives its path on the computer. What has failed begins anew. */
function bring({ id, place, file, path, stop: { signal } }: Chosen): Promise<string> {
  const begun = path === undefined ? ways.get(id) : Promise.resolve(path);
  if (begun) return begun;
  const way = last.then(async () => {
    signal.throwIfAborted();
    note(id, { problem: undefined });
    const path = await upload(file, signal, (part) => note(id, { part }));
    signal.throwIfAborted();
    void keepFile({ id, place, file, path }).then(() => note(id, { path }));
    return path;
  });
  ways.set(id, way);
  last = way.catch((problem) => {
    ways.delete(id);
    // Without a connection it is tried again with the message.
    if (!(problem instanceof Away)) note(id, { problem });
  });
  return way;
}

/** Files go to the computer while the person still writes, but only where somebody looks: a video costs a lot. */
export function useFiles(place: string) {
  const files = useStore(chosen, (all) => all.filter((one) => one.place === place));
  useEffect(() => {
    for (const one of files) if (!one.problem) void bring(one);
  }, [place, files.length]);
  return files;
}

export function addFiles(place: string, more: File[]) {
  const fresh = more.map((file) => ({ id: ++latest, place, file }));
  for (const one of fresh) void keepFile(one);
  take(fresh);
}

export function dropFiles(gone: number[]) {
  for (const { id, stop } of chosen.get().filter(({ id }) => gone.includes(id))) {
    stop.abort();
    void dropFile(id);
  }
  chosen.set((all) => all.filter(({ id }) => !gone.includes(id)));
}

/** Where they are on the computer, once they have come. It refuses the empty path of one that this phone hasn't kept. */
export const bringFiles = (ids: number[]): Promise<string[]> =>
  Promise.all(
    ids.map(async (wanted) => {
      await kept;
      const one = chosen.get().find(({ id }) => id === wanted);
      return one ? bring(one) : "";
    }),
  );
