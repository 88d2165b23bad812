import type { Conversation } from "../../bridge/records";
import { createStore } from "../../bridge/store";
import { deferNavigation } from "../../frame/route";
import { filterChats, listAll, listing } from "./list";

interface ChatSelection {
  selected: ReadonlySet<string>;
  /** The project for which the user selects chats. */
  targetProject?: string;
}

const none: ChatSelection = { selected: new Set() };

/** The selected chats, including those that the list doesn't show at the moment. */
export const selection = createStore(none);

/** Start of the current range, and the chats that it selected. Another end of the range deselects them. */
let rangeStart: string | undefined;
let range: readonly string[] = [];
/** The filter when the range began. Another filter begins a new range, but keeps the selection. */
let rangeFilter = listing.get().filter;
/** Number of the latest range. Pending results of earlier ones are ignored. */
let rangeNumber = 0;

function startRange(id: string | undefined) {
  rangeNumber++;
  rangeStart = id;
  range = [];
  rangeFilter = listing.get().filter;
}

export function clearSelection() {
  startRange(undefined);
  selection.set(none);
}

export function toggleSelected(id: string) {
  startRange(id);
  selection.set(({ selected, targetProject }) => {
    const next = new Set(selected);
    if (!next.delete(id)) next.add(id);
    return { selected: next, targetProject };
  });
}

export const deselect = (ids: readonly string[]) =>
  selection.set(({ selected, targetProject }) => {
    const gone = new Set(ids);
    return { selected: new Set([...selected].filter((id) => !gone.has(id))), targetProject };
  });

async function selectRange(ids: Promise<readonly string[]>) {
  const own = ++rangeNumber;
  const next = await ids;
  if (own !== rangeNumber) return;
  const before = new Set(range);
  range = next;
  selection.set(({ selected, targetProject }) => ({
    selected: new Set([...[...selected].filter((id) => !before.has(id)), ...next]),
    targetProject,
  }));
}

/** A chat, or the index of one that is not loaded yet. */
type Entry = Conversation | number;

/** The items of the list, and the chats that it hides. */
export interface ShownChats {
  items: readonly Entry[];
  hidden: readonly string[];
}

async function omitHidden(hidden: readonly string[], all: Promise<readonly string[]>) {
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
export function selectTo(to: Entry, from: string, { items, hidden }: ShownChats) {
  if (rangeStart === undefined || rangeFilter !== listing.get().filter) startRange(from);
  return selectRange(omitHidden(hidden, idsBetween(rangeStart!, to, items)));
}

export function selectAll({ hidden }: ShownChats) {
  startRange(undefined);
  return selectRange(omitHidden(hidden, listAll()));
}

/** Opens the list to select chats for a project. Chats that are already selected stay so. */
export async function selectForProject(project: string) {
  const continueTo = deferNavigation();
  await filterChats({});
  selection.set(({ selected }) => ({ selected, targetProject: project }));
  continueTo("chat");
}
