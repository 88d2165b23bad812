import { interfaceState, savePlain, usePlain } from "../bridge/interfaceState";
import { type Workspace, useWorkspace, workspace } from "../bridge/workspace";
import { pageOf } from "./finding";
import { partsOf } from "./modes";
import type { Page } from "./page";
import { pages } from "./pages";

export const offeredPages = () => pages.filter((page) => partsOf(page).length > 0);

const split = (text: string | undefined) => (text ? text.split(",") : []);

/** Returns the pages in the top bar, in the order in which they were pinned. */
export function usePins(): Page[] {
  const pins = split(usePlain("topBarPins")).map(pageOf);
  return [...new Set(pins)].filter((page) => page !== undefined);
}

/** Adds a page to a stored list or removes it. Unknown ids stay in the list, since another version may know them. */
const toggled = (list: string[], page: Page) => {
  const others = list.filter((id) => pageOf(id) !== page);
  return (others.length < list.length ? others : [...list, page.id]).join(",");
};

export const togglePin = (page: Page) => savePlain("topBarPins", toggled(split(interfaceState.get().topBarPins), page));

/**
 * Returns the pages that are always in the dock, in the order of `pages`. Until the user chooses, these are the starred
 * ones and those in use. If only one page would be left out, it is included.
 */
function inDock(stored: string | undefined, workspace: Workspace): Page[] {
  const ids = split(stored);
  const known = ids.map(pageOf);
  const offered = offeredPages().filter(({ foot }) => !foot);
  if (stored !== undefined && (ids.length === 0 || known.some(Boolean)))
    return offered.filter((page) => known.includes(page));
  const used = offered.filter(({ starred, inUse }) => starred || inUse?.(workspace));
  return used.length === offered.length - 1 ? offered : used;
}

export const dockPages = () => inDock(interfaceState.get().dockScreens, workspace.get());

export function useDockPages(): Page[] {
  const stored = usePlain("dockScreens");
  return useWorkspace((workspace) => inDock(stored, workspace));
}

export function toggleInDock(page: Page) {
  const stored = split(interfaceState.get().dockScreens);
  const list = stored.some(pageOf) ? stored : [...stored, ...dockPages().map(({ id }) => id)];
  savePlain("dockScreens", toggled(list, page));
  savePlain("dockScreensVersion", "2");
}
