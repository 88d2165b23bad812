import { createStore, useStore } from "../bridge/store";
import { upload } from "./talk/computer";
import { Away } from "./talk/road";

export interface Sent {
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

/** Files go to the computer at once, while the person still writes. */
export function useFiles(place: string, onRefusal: (problem: unknown) => void) {
  const files = useStore(chosen, (all) => all[place] ?? none);
  const change = (next: (files: Sent[]) => Sent[]) =>
    chosen.set((all) => ({ ...all, [place]: next(all[place] ?? none) }));

  const bring = ({ file, stop: { signal } }: Sent): Promise<string | undefined> => {
    const note = (news: Partial<Sent>) =>
      change((files) => files.map((one) => (one.file === file ? { ...one, ...news } : one)));
    const path = last.then(async () => {
      try {
        if (signal.aborted) return undefined;
        const path = await upload(file, signal, (part) => note({ part }));
        note({ isThere: true });
        return path;
      } catch (problem) {
        if (signal.aborted) return undefined;
        throw problem;
      }
    });
    last = path.catch(() => undefined);
    return path;
  };
  /** Its path on the computer, or none when nobody wants it there any more. What has failed begins anew. */
  const pathOf = (sent: Sent) => {
    const path = brought.get(sent.file) ?? bring(sent);
    brought.set(sent.file, path);
    path.catch(() => brought.delete(sent.file));
    return path;
  };
  return {
    files,
    add: (more: File[]) => {
      const fresh = more.map((file) => ({
        file,
        stop: new AbortController(),
        part: 0,
        picture: file.type.startsWith("image/") ? URL.createObjectURL(file) : undefined,
      }));
      change((files) => [...files, ...fresh]);
      // Without a connection it is tried again with the message.
      for (const sent of fresh) pathOf(sent).catch((problem) => problem instanceof Away || onRefusal(problem));
    },
    forget: (gone: Sent[]) => {
      for (const { stop } of gone) stop.abort();
      change((files) => files.filter(({ file }) => gone.every((one) => one.file !== file)));
    },
    paths: async () => (await Promise.all(files.map(pathOf))).filter((path) => path !== undefined),
  };
}
