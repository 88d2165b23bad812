import { storageKey } from "./api/device";

/**
 * A file that was chosen but not sent. It is stored, because phones discard pages in the background with all their
 * data.
 */
export interface UnsentFile {
  id: number;
  place: string;
  file: File;
  /** Path on the computer, once the file was uploaded. */
  path?: string;
  /** When it was uploaded, in milliseconds. */
  uploadedAt?: number;
}

const name = "files";
const database = new Promise<IDBDatabase>((resolve, reject) => {
  const request = indexedDB.open(storageKey("tavrel-files"));
  request.onupgradeneeded = () => request.result.createObjectStore(name, { keyPath: "id" });
  request.onsuccess = () => resolve(request.result);
  request.onerror = () => reject(request.error);
});

/**
 * Runs a request on the stored files. Returns undefined if the browser refuses to store anything. Then the files last
 * as long as the page.
 */
async function runRequest<Value>(what: (files: IDBObjectStore) => IDBRequest<Value>): Promise<Value | undefined> {
  try {
    const request = what((await database).transaction(name, "readwrite").objectStore(name));
    return await new Promise((resolve, reject) => {
      request.onsuccess = () => resolve(request.result);
      request.onerror = () => reject(request.error);
    });
  } catch {
    return undefined;
  }
}

export const saveUnsentFile = (file: UnsentFile) => runRequest((files) => files.put(file));
export const deleteUnsentFile = (id: number) => runRequest((files) => files.delete(id));
export const loadUnsentFiles = async (): Promise<UnsentFile[]> => (await runRequest((files) => files.getAll())) ?? [];
