import { useEffect } from "react";
import { type Store, createStore, useStore } from "./store";

/** A part of a long list: up to a hundred entries from an offset on. */
export interface Page<Item> {
  total: number;
  items: Item[];
  /** Older entries are still being indexed for the search. */
  indexing?: boolean;
  /** Number of unreadable entries, which are left out. */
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
  choose(filter: Filter): Promise<void>;
}

const pageSize = 100;
/** Delay in milliseconds before a page is fetched. Skips pages that pass by while the user drags the scroll bar. */
const rest = 60;

export function createPagedList<Item, Filter extends object>(
  first: Filter,
  answer: (asked: Filter & { offset: number }) => Promise<Page<Item>>,
): PagedList<Item, Filter> {
  const listing = createStore<Listing<Item, Filter>>({ filter: first, pages: {}, indexing: false, unreadable: 0 });
  /** Incremented with each new filter or reload, which makes answers to earlier requests obsolete. */
  let turn = 0;
  let seen = [0, 0];
  const underWay = new Set<number>();
  let timer: ReturnType<typeof setTimeout> | undefined;

  const seenPages = () => {
    const [from, to] = seen.map((index) => Math.floor(index / pageSize)) as [number, number];
    return Array.from({ length: to - from + 1 }, (_, index) => from + index);
  };
  const ask = (page: number) => answer({ ...listing.get().filter, offset: page * pageSize });

  async function fetchPage(page: number) {
    const asked = turn;
    underWay.add(page);
    try {
      const { items, total, indexing = false, unreadable = 0 } = await ask(page);
      if (asked !== turn) return;
      listing.set((current) => ({
        ...current,
        total,
        indexing,
        unreadable,
        pages: { ...current.pages, [page]: items },
        problem: undefined,
      }));
    } catch (problem) {
      if (asked === turn) listing.set((current) => ({ ...current, problem }));
    } finally {
      if (asked === turn) underWay.delete(page);
    }
  }

  async function reload() {
    const asked = ++turn;
    underWay.clear();
    const numbers = seenPages();
    try {
      const answers = await Promise.all(numbers.map(ask));
      if (asked !== turn) return;
      const { total, indexing = false, unreadable = 0 } = answers[0]!;
      const pages = Object.fromEntries(numbers.map((page, index) => [page, answers[index]!.items]));
      listing.set((current) => ({ ...current, total, indexing, unreadable, pages, problem: undefined }));
    } catch (problem) {
      if (asked === turn) listing.set((current) => ({ ...current, problem }));
    }
  }

  return {
    listing,
    show(first, last) {
      seen = [first, last];
      clearTimeout(timer);
      timer = setTimeout(() => {
        for (const page of seenPages()) if (!listing.get().pages[page] && !underWay.has(page)) void fetchPage(page);
      }, rest);
    },
    reload,
    choose(filter) {
      seen = [0, 0];
      listing.set((current) => ({ ...current, filter }));
      return reload();
    },
  };
}

/** Milliseconds before a search is repeated whose index is still incomplete. */
const pause = 1000;

/** Repeats a search while older entries are being indexed for it. Returns whether they are. */
export function useGrowing<Item, Filter extends { query?: string }>({
  listing,
  reload,
}: Pick<PagedList<Item, Filter>, "listing" | "reload">): boolean {
  const state = useStore(listing);
  const isGrowing = state.indexing && Boolean(state.filter.query);
  useEffect(() => {
    if (!isGrowing) return;
    const timer = setTimeout(() => void reload(), pause);
    return () => clearTimeout(timer);
  }, [isGrowing, state]);
  return isGrowing;
}

/** Number of placeholders shown before the total is known. */
const atFirst = 12;

/**
 * Returns one element per entry of the list, except for those in `leaving`. Entries not fetched yet are represented by
 * their index.
 */
export function listItems<Item extends { id: string }>(
  { total = atFirst, pages }: Listing<Item, unknown>,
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
export const identifyEntry = (entry: { id: string } | number) =>
  typeof entry === "number" ? `place-${entry}` : entry.id;
