import type { Conversation } from "../../bridge/records";
import { createStore } from "../../bridge/store";
import { workspaceCall } from "../../bridge/workspace";

/** What the list of chats shows; the names are those of the back end's search. */
export interface Filter {
  query?: string;
  agent?: string;
  project?: string;
  account?: string;
  from?: string;
  archived?: boolean;
}

export interface Listing {
  filter: Filter;
  /** Unknown until the first answer. */
  total?: number;
  pages: Record<number, Conversation[]>;
  problem?: unknown;
  /** Older chats are still being read for the search. */
  indexing: boolean;
}

const pageSize = 100;
/** Pages that only fly past while somebody drags the scroll bar are not fetched. */
const rest = 60;

export const listing = createStore<Listing>({ filter: {}, pages: {}, indexing: false });

/** Each new filter or reload makes the answers to earlier questions worthless. */
let turn = 0;
let seen = [0, 0];
const underWay = new Set<number>();
let timer: ReturnType<typeof setTimeout> | undefined;

const seenPages = () => {
  const [from, to] = seen.map((index) => Math.floor(index / pageSize)) as [number, number];
  return Array.from({ length: to - from + 1 }, (_, index) => from + index);
};

function ask(page: number) {
  const { filter } = listing.get();
  return workspaceCall("search", { ...filter, order: "used", lines: Boolean(filter.query), offset: page * pageSize });
}

async function fetchPage(page: number) {
  const asked = turn;
  underWay.add(page);
  try {
    const { items, total, indexing } = await ask(page);
    if (asked !== turn) return;
    listing.set((current) => ({
      ...current,
      total,
      indexing,
      pages: { ...current.pages, [page]: items },
      problem: undefined,
    }));
  } catch (problem) {
    if (asked === turn) listing.set((current) => ({ ...current, problem }));
  } finally {
    if (asked === turn) underWay.delete(page);
  }
}

/** Fetches what comes into view. */
export function showChats(first: number, last: number) {
  seen = [first, last];
  clearTimeout(timer);
  timer = setTimeout(() => {
    for (const page of seenPages()) if (!listing.get().pages[page] && !underWay.has(page)) void fetchPage(page);
  }, rest);
}

/** Reads again what is in view; what was there stays until the answer comes. */
export async function reloadChats(): Promise<void> {
  const asked = ++turn;
  underWay.clear();
  const numbers = seenPages();
  try {
    const answers = await Promise.all(numbers.map(ask));
    if (asked !== turn) return;
    const { total, indexing } = answers[0]!;
    const pages = Object.fromEntries(numbers.map((page, index) => [page, answers[index]!.items]));
    listing.set((current) => ({ ...current, total, indexing, pages, problem: undefined }));
  } catch (problem) {
    if (asked === turn) listing.set((current) => ({ ...current, problem }));
  }
}

export function filterChats(filter: Filter): Promise<void> {
  seen = [0, 0];
  listing.set((current) => ({ ...current, filter }));
  return reloadChats();
}

/** Places that show before anything is known. */
const atFirst = 12;

/** One entry for each chat that there is; those not fetched yet are their places. */
export function listItems({ total = atFirst, pages }: Listing, leaving: readonly string[]): (Conversation | number)[] {
  const known = new Set<string>();
  const items: (Conversation | number)[] = [];
  for (let index = 0; index < total; index++) {
    const chat = pages[Math.floor(index / pageSize)]?.[index % pageSize];
    // The list may have moved on between two pages; nobody needs to see a chat twice.
    if (!chat || known.has(chat.id)) items.push(index);
    else if (!leaving.includes(chat.id)) items.push(chat);
    if (chat) known.add(chat.id);
  }
  return items;
}
