import { useEffect, useRef, useState } from "react";
import { type ServiceAccount, useServiceAccounts } from "../../bridge/channels";
import type { CloudItem, CloudPage } from "../../bridge/serviceAccounts";

const services = ["drive", "onedrive", "dropbox"];

const isStorage = ({ service }: Pick<ServiceAccount, "service">) => services.includes(service);

/** Returns the cloud folders from which photos can be added to this project. */
export const useCloudFolders = (project: string): ServiceAccount[] =>
  useServiceAccounts().filter((account) => isStorage(account) && account.rootId && account.projectId === project);

interface FolderListing {
  items: CloudItem[];
  phonePhotos: number;
  isLoading: boolean;
  /** Start of the next page. */
  cursor?: string | null;
  problem?: unknown;
}

const emptyListing: FolderListing = { items: [], phonePhotos: 0, isLoading: true };

/** Returns the contents of a folder, loaded page by page. `loadMore` loads the next page, or retries the last one. */
export function useFolderListing(load: (folder?: string, cursor?: string) => Promise<CloudPage>, folder?: string) {
  const [listing, setListing] = useState<FolderListing>(emptyListing);
  const latestRequest = useRef(0);
  const loadPage = async ({ items, phonePhotos, cursor }: FolderListing) => {
    const thisRequest = ++latestRequest.current;
    setListing({ items, phonePhotos, isLoading: true });
    const next = await load(folder, cursor ?? undefined).then(
      (page) => ({
        items: [...items, ...page.items],
        phonePhotos: phonePhotos + (page.phonePhotos ?? 0),
        isLoading: false,
        cursor: page.cursor,
      }),
      (problem) => ({ items, phonePhotos, isLoading: false, cursor, problem }),
    );
    if (thisRequest === latestRequest.current) setListing(next);
  };
  useEffect(() => {
    void loadPage(emptyListing);
    return () => void latestRequest.current++; // ignore the results of the previous folder
  }, [folder]);
  return { ...listing, loadMore: () => void loadPage(listing) };
}
