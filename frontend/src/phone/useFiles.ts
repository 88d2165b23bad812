import { useEffect } from "react";
import { createStore, useStore } from "../bridge/store";
import { type KeptFile, dropFile, keepFile, keptFiles } from "./keptFiles";
import { upload } from "./talk/computer";
import { Away } from "./talk/road";

export interface Chosen extends KeptFile {
  /** Cancels the upload. */
  stop: AbortController;
  /** Uploaded part of the file, from 0 to 1. */
  part: number;
  picture?: string;
  /** Why the computer has rejected the file. */
  problem?: unknown;
}

/** Chosen files, until they were sent with a message. They stay when the user opens another view. */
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

/** The last file id. Ids are the time in milliseconds when a file was chosen, or a little earlier. */
let latest = Date.now();

const kept = keptFiles().then(take);

/**
 * Milliseconds for which an uploaded file is certainly still there. The computer deletes unsent ones after two days.
 */
const surelyThere = 86_400_000;

/** The last queued upload. Uploads run one at a time, since the computer accepts only two at once from all phones. */
let last: Promise<unknown> = Promise.resolve();
const ways = new Map<number, Promise<string>>();

/**
 * Uploads a file, again if that has failed or was long ago. Returns its path on the computer. A file that this phone has
 * lost gets an empty path, which the computer rejects.
 */
function bring(id: number): Promise<string> {
  const one = chosen.get().find((one) => one.id === id);
  if (!one) return Promise.resolve("");
  const { place, file, path, uploadedAt = 0, stop } = one;
  if (path !== undefined && Date.now() - uploadedAt < surelyThere) return Promise.resolve(path);
  const begun = ways.get(id);
  if (begun) return begun;
  const { signal } = stop;
  const way = last.then(async () => {
    signal.throwIfAborted();
    note(id, { problem: undefined });
    const path = await upload(file, signal, (part) => note(id, { part }));
    signal.throwIfAborted();
    const uploaded = { path, uploadedAt: Date.now() };
    void keepFile({ id, place, file, ...uploaded }).then(() => {
      note(id, uploaded);
      ways.delete(id);
    });
    return path;
  });
  ways.set(id, way);
  last = way.catch((problem) => {
    ways.delete(id);
    // Without a connection, the file is uploaded again when the message is sent.
    if (!(problem instanceof Away)) note(id, { problem });
  });
  return way;
}

/**
 * Returns the files of a place and uploads them while the user is still writing. Only for the open place, since a video
 * uses a lot of data.
 */
export function useFiles(place: string) {
  const files = useStore(chosen, (all) => all.filter((one) => one.place === place));
  useEffect(() => {
    for (const one of files) if (!one.problem) void bring(one.id);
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

/** Returns the paths of files on the computer once they are uploaded. */
export async function bringFiles(ids: number[]): Promise<string[]> {
  await kept;
  return Promise.all(ids.map(bring));
}
