import { useEffect } from "react";
import { type Store, createStore, useStore } from "./store";

/** A long list as the back end answers it: a hundred entries from an offset on. */
export interface Page<Item> {
  total: number;
  items: Item[];
  /** Older entries are still being read for the search. */
  indexing?: boolean;
  /** How many entries can't be read, and are left out. */
  unreadable?: number;
}

export interface Listing<Item, Filter> {
  filter: Filter;
  /** Unknown until the first answer. */
  total?: number;
  pages: Record<number, Item[]>;
  problem?: unknown;
  indexing: boolean;
  unreadable: number;
}

interface PagedList<Item, Filter> {
  listing: Store<Listing<Item, Filter>>;
  /** Fetches what comes into view. */
  show(first: number, last: number): void;
  /** Reads again what is in view; what was there stays until the answer comes. */
  reload(): Promise<void>;
  choose(filter: Filter): Promise<void>;
}

const pageSize = 100;
/** Pages that only fly past while somebody drags the scroll bar are not fetched. */
const rest = 60;

export function createPagedList<Item, Filter extends object>(
  first: Filter,
  answer: (asked: Filter & { offset: number }) => Promise<Page<Item>>,
): PagedList<Item, Filter> {
  const listing = createStore<Listing<Item, Filter>>({ filter: first, pages: {}, indexing: false, unreadable: 0 });
  /** Each new filter or reload makes the answers to earlier questions worthless. */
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

/** Until a search looks again that has not seen everything yet. */
const pause = 1000;

/** Shows what turns up while older entries are being read for the search. True as long as they are. */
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

/** Places that show before anything is known. */
const atFirst = 12;

/** One entry for each item that there is; those not fetched yet are their places. */
export function listItems<Item extends { id: string }>(
  { total = atFirst, pages }: Listing<Item, unknown>,
  leaving: readonly string[] = [],
): (Item | number)[] {
  const known = new Set<string>();
  const items: (Item | number)[] = [];
  for (let index = 0; index < total; index++) {
    const item = pages[Math.floor(index / pageSize)]?.[index % pageSize];
    // The list may have moved on between two pages; nobody needs to see an entry twice.
    if (!item || known.has(item.id)) items.push(index);
    else if (!leaving.includes(item.id)) items.push(item);
    if (item) known.add(item.id);
  }
  return items;
}

/** What names an entry of such a list, also before it is there. */
export const identifyEntry = (entry: { id: string } | number) =>
  typeof entry === "number" ? `place-${entry}` : entry.id;
