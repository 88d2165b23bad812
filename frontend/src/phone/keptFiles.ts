import { ownName } from "./talk/device";

/**
 * A file that was chosen but not sent. It is stored, because phones discard pages in the background with all their
 * data.
 */
export interface KeptFile {
  id: number;
  place: string;
  file: File;
  /** Path on the computer, once the file was uploaded. */
  path?: string;
  /** When it was uploaded, in milliseconds. */
  uploadedAt?: number;
}

const name = "files";
const opened = new Promise<IDBDatabase>((take, fail) => {
  const request = indexedDB.open(ownName("tavrel-files"));
  request.onupgradeneeded = () => request.result.createObjectStore(name, { keyPath: "id" });
  request.onsuccess = () => take(request.result);
  request.onerror = () => fail(request.error);
});

/**
 * Runs a request on the stored files. Returns undefined if the browser refuses to store anything. Then the files last
 * as long as the page.
 */
async function ask<Value>(what: (files: IDBObjectStore) => IDBRequest<Value>): Promise<Value | undefined> {
  try {
    const request = what((await opened).transaction(name, "readwrite").objectStore(name));
    return await new Promise((take, fail) => {
      request.onsuccess = () => take(request.result);
      request.onerror = () => fail(request.error);
    });
  } catch {
    return undefined;
  }
}

export const keepFile = (file: KeptFile) => ask((files) => files.put(file));
export const dropFile = (id: number) => ask((files) => files.delete(id));
export const keptFiles = async (): Promise<KeptFile[]> => (await ask((files) => files.getAll())) ?? [];
