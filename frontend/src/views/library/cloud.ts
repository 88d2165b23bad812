import { useEffect, useRef, useState } from "react";
import { type ServiceAccount, useAccounts } from "../../bridge/channels";
import type { CloudItem, CloudPage } from "../../bridge/services";

const services = ["drive", "onedrive", "dropbox"];

const isStorage = ({ service }: Pick<ServiceAccount, "service">) => services.includes(service);

/** The folders from which photos come to this project. */
export const useFolders = (project: string): ServiceAccount[] =>
  useAccounts().filter((account) => isStorage(account) && account.rootId && account.projectId === project);

interface Seen {
  items: CloudItem[];
  phonePhotos: number;
  isLoading: boolean;
  /** Where the next page begins. */
  cursor?: string | null;
  problem?: unknown;
}

const nothing: Seen = { items: [], phonePhotos: 0, isLoading: true };

/** What is in a folder, page by page: `readOn` gets the next one, or tries the last one again. */
export function useListing(load: (folder?: string, cursor?: string) => Promise<CloudPage>, folder?: string) {
  const [seen, setSeen] = useState<Seen>(nothing);
  const turn = useRef(0);
  const read = async ({ items, phonePhotos, cursor }: Seen) => {
    const asked = ++turn.current;
    setSeen({ items, phonePhotos, isLoading: true });
    const next = await load(folder, cursor ?? undefined).then(
      (page) => ({
        items: [...items, ...page.items],
        phonePhotos: phonePhotos + (page.phonePhotos ?? 0),
        isLoading: false,
        cursor: page.cursor,
      }),
      (problem) => ({ items, phonePhotos, isLoading: false, cursor, problem }),
    );
    if (asked === turn.current) setSeen(next);
  };
  useEffect(() => {
    void read(nothing);
    return () => void turn.current++; // another folder has been opened
  }, [folder]);
  return { ...seen, readOn: () => void read(seen) };
}
