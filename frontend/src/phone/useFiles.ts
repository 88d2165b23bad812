import { useRef, useState } from "react";
import { upload } from "./talk/computer";
import { Away } from "./talk/road";

interface Sent {
  file: File;
  /** How much of it has gone, from 0 to 1. */
  part: number;
  isThere?: boolean;
  picture?: string;
}

/** Files go to the computer at once, while the person still writes. */
export function useFiles(onRefusal: (problem: unknown) => void) {
  const [files, setFiles] = useState<Sent[]>([]);
  const change = (file: File, more: Partial<Sent>) =>
    setFiles((all) => all.map((one) => (one.file === file ? { ...one, ...more } : one)));
  // One after the other: the computer takes two at once, from all phones together.
  const last = useRef<Promise<unknown>>(Promise.resolve());
  const bring = (file: File): Promise<string> => {
    const path = last.current.then(async () => {
      const path = await upload(file, (part) => change(file, { part }));
      change(file, { isThere: true });
      return path;
    });
    last.current = path.catch(() => undefined);
    return path;
  };
  const brought = useRef(new Map<File, Promise<string>>());
  /** Its path on the computer. What has failed begins anew. */
  const pathOf = (file: File) => {
    const path = brought.current.get(file) ?? bring(file);
    brought.current.set(file, path);
    path.catch(() => brought.current.delete(file));
    return path;
  };
  return {
    files,
    add: (chosen: File[]) => {
      const fresh = chosen.map((file) => ({
        file,
        part: 0,
        picture: file.type.startsWith("image/") ? URL.createObjectURL(file) : undefined,
      }));
      setFiles((all) => [...all, ...fresh]);
      // Without a connection it is tried again with the message.
      for (const { file } of fresh) pathOf(file).catch((problem) => problem instanceof Away || onRefusal(problem));
    },
    forget: (gone: Pick<Sent, "file">[]) =>
      setFiles((all) => all.filter(({ file }) => gone.every((one) => one.file !== file))),
    paths: () => Promise.all(files.map(({ file }) => pathOf(file))),
  };
}
