import type { Conversation } from "../../bridge/records";
import { createStore } from "../../bridge/store";
import { wayOn } from "../../frame/place";
import { filterChats, listAll, listing } from "./list";

interface Marking {
  marked: ReadonlySet<string>;
  /** The project for which the user selects chats. */
  into?: string;
}

const none: Marking = { marked: new Set() };

/** The selected chats, including those that the list doesn't show at the moment. */
export const marking = createStore(none);

/** Start of the current range, and the chats that it selected. Another end of the range deselects them. */
let begin: string | undefined;
let range: readonly string[] = [];
/** The filter when the range began. Another filter begins a new range, but keeps the selection. */
let asked = listing.get().filter;
/** Number of the latest range. Pending results of earlier ones are ignored. */
let turn = 0;

function beginAt(id: string | undefined) {
  turn++;
  begin = id;
  range = [];
  asked = listing.get().filter;
}

export function endMarking() {
  beginAt(undefined);
  marking.set(none);
}

export function mark(id: string) {
  beginAt(id);
  marking.set(({ marked, into }) => {
    const next = new Set(marked);
    if (!next.delete(id)) next.add(id);
    return { marked: next, into };
  });
}

export const unmark = (ids: readonly string[]) =>
  marking.set(({ marked, into }) => {
    const gone = new Set(ids);
    return { marked: new Set([...marked].filter((id) => !gone.has(id))), into };
  });

async function markRange(ids: Promise<readonly string[]>) {
  const own = ++turn;
  const next = await ids;
  if (own !== turn) return;
  const before = new Set(range);
  range = next;
  marking.set(({ marked, into }) => ({
    marked: new Set([...[...marked].filter((id) => !before.has(id)), ...next]),
    into,
  }));
}

/** A chat, or the index of one that is not loaded yet. */
type Entry = Conversation | number;

/** The items of the list, and the chats that it hides. */
export interface Shown {
  items: readonly Entry[];
  hidden: readonly string[];
}

async function allBut(hidden: readonly string[], all: Promise<readonly string[]>) {
  const left = new Set(hidden);
  return (await all).filter((id) => !left.has(id));
}

const between = <Item>(all: readonly Item[], one: number, other: number) =>
  all.slice(Math.min(one, other), Math.max(one, other) + 1);

async function idsBetween(from: string, to: Entry, items: readonly Entry[]): Promise<readonly string[]> {
  const first = items.findIndex((entry) => typeof entry === "object" && entry.id === from);
  const near = between(items, first, items.indexOf(to));
  const ids = near.flatMap((entry) => (typeof entry === "object" ? entry.id : []));
  if (first >= 0 && ids.length === near.length) return ids;
  const all = await listAll();
  const end = typeof to === "number" ? to : all.indexOf(to.id);
  const start = all.indexOf(from);
  return between(all, start < 0 ? end : start, end);
}

/** Selects the chats up to `to`. Continues the current range if there is one, otherwise begins at `from`. */
export function markTo(to: Entry, from: string, { items, hidden }: Shown) {
  if (begin === undefined || asked !== listing.get().filter) beginAt(from);
  return markRange(allBut(hidden, idsBetween(begin!, to, items)));
}

export function markAll({ hidden }: Shown) {
  beginAt(undefined);
  return markRange(allBut(hidden, listAll()));
}

/** Opens the list to select chats for a project. Chats that are already selected stay so. */
export async function chooseFor(project: string) {
  const goOn = wayOn();
  await filterChats({});
  marking.set(({ marked }) => ({ marked, into: project }));
  goOn("chat");
}
