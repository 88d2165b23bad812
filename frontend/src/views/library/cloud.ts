import { useEffect, useRef, useState } from "react";
import { type ServiceAccount, useAccounts } from "../../bridge/channels";
import type { CloudItem, CloudPage } from "../../bridge/services";

const services = ["drive", "onedrive", "dropbox"];

const isStorage = ({ service }: Pick<ServiceAccount, "service">) => services.includes(service);

/** Returns the cloud folders from which photos can be added to this project. */
export const useFolders = (project: string): ServiceAccount[] =>
  useAccounts().filter((account) => isStorage(account) && account.rootId && account.projectId === project);

interface Seen {
  items: CloudItem[];
  phonePhotos: number;
  isLoading: boolean;
  /** Start of the next page. */
  cursor?: string | null;
  problem?: unknown;
}

const nothing: Seen = { items: [], phonePhotos: 0, isLoading: true };

/** Returns the contents of a folder, loaded page by page. `readOn` loads the next page, or retries the last one. */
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
    return () => void turn.current++; // ignore the results of the previous folder
  }, [folder]);
  return { ...seen, readOn: () => void read(seen) };
}
