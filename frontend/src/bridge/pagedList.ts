import { useEffect } from "react";
import { type Store, createStore, useStore } from "./store";

/** A part of a long list: up to a hundred entries from an offset on. */
export interface ListPage<Item> {
  total: number;
  items: Item[];
  /** Older entries are still being indexed for the search. */
  indexing?: boolean;
  /** Number of unreadable entries, which are omitted. */
  unreadable?: number;
}

export interface Listing<Item, Filter> {
  filter: Filter;
  /** Undefined until the first answer. */
  total?: number;
  pages: Record<number, Item[]>;
  problem?: unknown;
  indexing: boolean;
  unreadable: number;
}

interface PagedList<Item, Filter> {
  listing: Store<Listing<Item, Filter>>;
  /** Fetches the entries that come into view. */
  show(first: number, last: number): void;
  /** Fetches the visible entries again. The old ones stay until the answer arrives. */
  reload(): Promise<void>;
  setFilter(filter: Filter): Promise<void>;
}

const pageSize = 100;
/** Delay in milliseconds before a page is fetched. Skips pages that pass by while the user drags the scroll bar. */
const fetchDelay = 60;

export function createPagedList<Item, Filter extends object>(
  initialFilter: Filter,
  load: (request: Filter & { offset: number }) => Promise<ListPage<Item>>,
): PagedList<Item, Filter> {
  const listing = createStore<Listing<Item, Filter>>({
    filter: initialFilter,
    pages: {},
    indexing: false,
    unreadable: 0,
  });
  /** Incremented with each new filter or reload, which makes answers to earlier requests obsolete. */
  let generation = 0;
  let visible = [0, 0];
  const pending = new Set<number>();
  let timer: ReturnType<typeof setTimeout> | undefined;

  const visiblePages = () => {
    const [from, to] = visible.map((index) => Math.floor(index / pageSize)) as [number, number];
    return Array.from({ length: to - from + 1 }, (_, index) => from + index);
  };
  const requestPage = (page: number) => load({ ...listing.get().filter, offset: page * pageSize });

  async function fetchPage(page: number) {
    const started = generation;
    pending.add(page);
    try {
      const { items, total, indexing = false, unreadable = 0 } = await requestPage(page);
      if (started !== generation) return;
      listing.set((current) => ({
        ...current,
        total,
        indexing,
        unreadable,
        pages: { ...current.pages, [page]: items },
        problem: undefined,
      }));
    } catch (problem) {
      if (started === generation) listing.set((current) => ({ ...current, problem }));
    } finally {
      if (started === generation) pending.delete(page);
    }
  }

  async function reload() {
    const started = ++generation;
    pending.clear();
    const numbers = visiblePages();
    try {
      const results = await Promise.all(numbers.map(requestPage));
      if (started !== generation) return;
      const { total, indexing = false, unreadable = 0 } = results[0]!;
      const pages = Object.fromEntries(numbers.map((page, index) => [page, results[index]!.items]));
      listing.set((current) => ({ ...current, total, indexing, unreadable, pages, problem: undefined }));
    } catch (problem) {
      if (started === generation) listing.set((current) => ({ ...current, problem }));
    }
  }

  return {
    listing,
    show(first, last) {
      visible = [first, last];
      clearTimeout(timer);
      timer = setTimeout(() => {
        for (const page of visiblePages()) if (!listing.get().pages[page] && !pending.has(page)) void fetchPage(page);
      }, fetchDelay);
    },
    reload,
    setFilter(filter) {
      visible = [0, 0];
      listing.set((current) => ({ ...current, filter }));
      return reload();
    },
  };
}

/** Milliseconds before a search is repeated whose index is still incomplete. */
const reloadDelay = 1000;

/** Repeats a search while older entries are being indexed for it. Returns whether they are. */
export function useReloadWhileIndexing<Item, Filter extends { query?: string }>({
  listing,
  reload,
}: Pick<PagedList<Item, Filter>, "listing" | "reload">): boolean {
  const state = useStore(listing);
  const isIndexing = state.indexing && Boolean(state.filter.query);
  useEffect(() => {
    if (!isIndexing) return;
    const timer = setTimeout(() => void reload(), reloadDelay);
    return () => clearTimeout(timer);
  }, [isIndexing, state]);
  return isIndexing;
}

/** Number of placeholders shown before the total is known. */
const placeholderCount = 12;

/**
 * Returns one element per entry of the list, except for those in `leaving`. Entries not fetched yet are represented by
 * their index.
 */
export function listItems<Item extends { id: string }>(
  { total = placeholderCount, pages }: Listing<Item, unknown>,
  leaving: readonly string[] = [],
): (Item | number)[] {
  const known = new Set<string>();
  const items: (Item | number)[] = [];
  for (let index = 0; index < total; index++) {
    const item = pages[Math.floor(index / pageSize)]?.[index % pageSize];
    // The list may have shifted between two requests. Show a placeholder instead of a duplicate.
    if (!item || known.has(item.id)) items.push(index);
    else if (!leaving.includes(item.id)) items.push(item);
    if (item) known.add(item.id);
  }
  return items;
}

/** Returns a unique key for an element of `listItems()`. */
export const entryKey = (entry: { id: string } | number) => (typeof entry === "number" ? `place-${entry}` : entry.id);
