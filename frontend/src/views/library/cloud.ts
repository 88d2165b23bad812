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
  isLoading: boolean;
  /** Where the next page begins. */
  cursor?: string | null;
  problem?: unknown;
}

/** What is in a folder, page by page: `readOn` gets the next one, or tries the last one again. */
export function useListing(load: (folder?: string, cursor?: string) => Promise<CloudPage>, folder?: string) {
  const [seen, setSeen] = useState<Seen>({ items: [], isLoading: true });
  const turn = useRef(0);
  const read = async (items: CloudItem[], cursor?: string | null) => {
    const asked = ++turn.current;
    setSeen({ items, isLoading: true });
    const next = await load(folder, cursor ?? undefined).then(
      (page) => ({ items: [...items, ...page.items], isLoading: false, cursor: page.cursor }),
      (problem) => ({ items, isLoading: false, cursor, problem }),
    );
    if (asked === turn.current) setSeen(next);
  };
  useEffect(() => {
    void read([]);
    return () => void turn.current++; // another folder has been opened
  }, [folder]);
  return { ...seen, readOn: () => void read(seen.items, seen.cursor) };
}
