import { useEffect } from "react";
import { createStore, useStore } from "../bridge/store";
import { type UnsentFile, deleteUnsentFile, saveUnsentFile, loadUnsentFiles } from "./unsentFiles";
import { upload } from "./api/computer";
import { UnreachableError } from "./api/transport";

export interface ChosenFile extends UnsentFile {
  /** Cancels the upload. */
  stop: AbortController;
  /** Uploaded part of the file, from 0 to 1. */
  part: number;
  picture?: string;
  /** Why the computer has rejected the file. */
  problem?: unknown;
}

/** Chosen files, until they were sent with a message. They stay when the user opens another view. */
const chosen = createStore<ChosenFile[]>([]);

const updateFile = (id: number, changes: Partial<ChosenFile>) =>
  chosen.set((all) => all.map((one) => (one.id === id ? { ...one, ...changes } : one)));

function addToChosen(files: UnsentFile[]) {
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

const restored = loadUnsentFiles().then(addToChosen);

/**
 * Milliseconds for which an uploaded file is certainly still there. The computer deletes unsent ones after two days.
 */
const uploadLifetime = 86_400_000;

/** The last queued upload. Uploads run one at a time, since the computer accepts only two at once from all phones. */
let last: Promise<unknown> = Promise.resolve();
const uploads = new Map<number, Promise<string>>();

/**
 * Uploads a file, again if that has failed or was long ago. Returns its path on the computer. A file that this phone has
 * lost gets an empty path, which the computer rejects.
 */
function uploadFile(id: number): Promise<string> {
  const one = chosen.get().find((one) => one.id === id);
  if (!one) return Promise.resolve("");
  const { place, file, path, uploadedAt = 0, stop } = one;
  if (path !== undefined && Date.now() - uploadedAt < uploadLifetime) return Promise.resolve(path);
  const pending = uploads.get(id);
  if (pending) return pending;
  const { signal } = stop;
  const uploading = last.then(async () => {
    signal.throwIfAborted();
    updateFile(id, { problem: undefined });
    const path = await upload(file, signal, (part) => updateFile(id, { part }));
    signal.throwIfAborted();
    const uploaded = { path, uploadedAt: Date.now() };
    void saveUnsentFile({ id, place, file, ...uploaded }).then(() => {
      updateFile(id, uploaded);
      uploads.delete(id);
    });
    return path;
  });
  uploads.set(id, uploading);
  last = uploading.catch((problem) => {
    uploads.delete(id);
    // Without a connection, the file is uploaded again when the message is sent.
    if (!(problem instanceof UnreachableError)) updateFile(id, { problem });
  });
  return uploading;
}

/**
 * Returns the files of a place and uploads them while the user is still writing. Only for the open place, since a video
 * uses a lot of data.
 */
export function useFiles(place: string) {
  const files = useStore(chosen, (all) => all.filter((one) => one.place === place));
  useEffect(() => {
    for (const one of files) if (!one.problem) void uploadFile(one.id);
  }, [place, files.length]);
  return files;
}

export function addFiles(place: string, more: File[]) {
  const fresh = more.map((file) => ({ id: ++latest, place, file }));
  for (const one of fresh) void saveUnsentFile(one);
  addToChosen(fresh);
}

export function removeFiles(gone: number[]) {
  for (const { id, stop } of chosen.get().filter(({ id }) => gone.includes(id))) {
    stop.abort();
    void deleteUnsentFile(id);
  }
  chosen.set((all) => all.filter(({ id }) => !gone.includes(id)));
}

/** Returns the paths of files on the computer once they are uploaded. */
export async function uploadFiles(ids: number[]): Promise<string[]> {
  await restored;
  return Promise.all(ids.map(uploadFile));
}
