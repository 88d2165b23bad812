import { useEffect } from "react";
import { createStore, useStore } from "../bridge/store";
import { type KeptFile, dropFile, keepFile, keptFiles } from "./keptFiles";
import { upload } from "./talk/computer";
import { Away } from "./talk/road";

export interface Sent {
  /** The same when the page is opened anew. */
  id: number;
  file: File;
  /** Ends its way to the computer. */
  stop: AbortController;
  /** How much of it has gone, from 0 to 1. */
  part: number;
  isThere?: boolean;
  picture?: string;
}

/** What was chosen and not sent, by its place: it stays while the person looks at something else. */
const chosen = createStore<Record<string, Sent[]>>({});
const none: Sent[] = [];

/** One after the other: the computer takes two at once, from all phones together. */
let last: Promise<unknown> = Promise.resolve();
const brought = new WeakMap<File, Promise<string | undefined>>();

const change = (place: string, next: (files: Sent[]) => Sent[]) =>
  chosen.set((all) => ({ ...all, [place]: next(all[place] ?? none) }));

function bring(place: string, { id, file, stop: { signal } }: Sent): Promise<string | undefined> {
  const note = (news: Partial<Sent>) =>
    change(place, (files) => files.map((one) => (one.file === file ? { ...one, ...news } : one)));
  const path = last.then(async () => {
    try {
      if (signal.aborted) return undefined;
      const path = await upload(file, signal, (part) => note({ part }));
      if (signal.aborted) return undefined;
      void keepFile({ id, place, file, path }).then(() => note({ isThere: true }));
      return path;
    } catch (problem) {
      if (signal.aborted) return undefined;
      throw problem;
    }
  });
  last = path.catch(() => undefined);
  return path;
}

/** Its path on the computer, or none when nobody wants it there any more. What has failed begins anew. */
function pathOf(place: string, sent: Sent) {
  const path = brought.get(sent.file) ?? bring(place, sent);
  brought.set(sent.file, path);
  path.catch(() => brought.delete(sent.file));
  return path;
}

/** Files go to the computer at once, while the person still writes. */
function begin(place: string, files: Omit<KeptFile, "place">[], onRefusal?: (problem: unknown) => void) {
  const fresh = files.map(({ id, file, path }) => {
    if (path) brought.set(file, Promise.resolve(path));
    return {
      id,
      file,
      stop: new AbortController(),
      part: 0,
      isThere: path !== undefined,
      picture: file.type.startsWith("image/") ? URL.createObjectURL(file) : undefined,
    };
  });
  change(place, (files) => [...files, ...fresh]);
  // Without a connection it is tried again with the message.
  for (const sent of fresh) pathOf(place, sent).catch((problem) => problem instanceof Away || onRefusal?.(problem));
}

/** Ids tell when a file was chosen, or a little before. */
let latest = Date.now();
const kept = keptFiles();
/** Those that stand in their place again, or were sent or taken back before. */
const settled = new Set<number>();

/** After two days the computer throws out what was not sent. */
const surelyThere = 86_400_000;

/** Only where somebody looks: it would cost their connection a video with each visit. */
async function bringBack(place: string) {
  const back = (await kept).filter((one) => one.place === place && !settled.has(one.id));
  for (const { id } of back) settled.add(id);
  begin(
    place,
    back.map(({ id, file, path }) => ({ id, file, path: Date.now() - id < surelyThere ? path : undefined })),
  );
}

export function useFiles(place: string, onRefusal: (problem: unknown) => void) {
  const files = useStore(chosen, (all) => all[place] ?? none);
  useEffect(() => void bringBack(place), [place]);
  return {
    files,
    add: (more: File[]) => {
      const fresh = more.map((file) => ({ id: ++latest, file }));
      for (const one of fresh) void keepFile({ place, ...one });
      begin(place, fresh, onRefusal);
    },
    forget: (gone: number[]) => {
      for (const id of gone) {
        settled.add(id);
        files.find((one) => one.id === id)?.stop.abort();
        void dropFile(id);
      }
      change(place, (files) => files.filter(({ id }) => !gone.includes(id)));
    },
    /** Those that have come to the computer, with their paths there. */
    bring: async () => {
      const all = await Promise.all(files.map(async (sent) => ({ id: sent.id, path: await pathOf(place, sent) })));
      return all.flatMap(({ id, path }) => (path === undefined ? [] : [{ id, path }]));
    },
  };
}
