import { useEffect, useState } from "react";
import { type ServiceAccount, useAccounts } from "../../bridge/channels";
import type { CloudItem, CloudPage } from "../../bridge/services";

const services = ["drive", "onedrive", "dropbox"];

export const isStorage = ({ service }: Pick<ServiceAccount, "service">) => services.includes(service);

/** The folders from which photos come to this project. */
export const useFolders = (project: string): ServiceAccount[] =>
  useAccounts().filter((account) => isStorage(account) && account.rootId && account.projectId === project);

interface Listing {
  items: CloudItem[];
  /** Loads more of them, where there are more. */
  more?: () => Promise<void>;
  problem?: unknown;
  isLoading: boolean;
}

/** What is in a folder, page by page. */
export function useListing(load: (folder?: string, cursor?: string) => Promise<CloudPage>, folder?: string): Listing {
  const [state, setState] = useState<{ items: CloudItem[]; cursor?: string | null; problem?: unknown }>();
  useEffect(() => {
    let gone = false;
    setState(undefined);
    load(folder).then(
      (page) => gone || setState(page),
      (problem) => gone || setState({ items: [], problem }),
    );
    return () => void (gone = true);
  }, [folder]);
  const { items = [], cursor, problem } = state ?? {};
  const more = async () => {
    const page = await load(folder, cursor!);
    setState({ items: [...items, ...page.items], cursor: page.cursor });
  };
  return { items, problem, isLoading: !state, more: cursor ? more : undefined };
}
