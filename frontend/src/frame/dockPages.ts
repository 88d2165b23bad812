import { interfaceState, savePreference, usePreference } from "../bridge/interfaceState";
import { type Workspace, useWorkspace, workspace } from "../bridge/workspace";
import { findPage } from "./pageLookup";
import { partsOf } from "./modes";
import type { Page } from "./page";
import { pages } from "./pages";

export const offeredPages = () => pages.filter((page) => partsOf(page).length > 0);

const split = (text: string | undefined) => (text ? text.split(",") : []);

/** Returns the pages in the top bar, in the order in which they were pinned. */
export function usePins(): Page[] {
  const pins = split(usePreference("topBarPins")).map(findPage);
  return [...new Set(pins)].filter((page) => page !== undefined);
}

/** Adds a page to a stored list or removes it. Unknown ids stay in the list, since another version may know them. */
const toggled = (list: string[], page: Page) => {
  const others = list.filter((id) => findPage(id) !== page);
  return (others.length < list.length ? others : [...list, page.id]).join(",");
};

export const togglePin = (page: Page) =>
  savePreference("topBarPins", toggled(split(interfaceState.get().topBarPins), page));

/**
 * Returns the pages that are always in the dock, in the order of `pages`. Until the user chooses, these are the starred
 * ones and those in use. If only one page would be left out, it is included.
 */
function selectDockPages(stored: string | undefined, workspace: Workspace): Page[] {
  const ids = split(stored);
  const known = ids.map(findPage);
  const offered = offeredPages().filter(({ atBottom }) => !atBottom);
  if (stored !== undefined && (ids.length === 0 || known.some(Boolean)))
    return offered.filter((page) => known.includes(page));
  const used = offered.filter(({ starred, inUse }) => starred || inUse?.(workspace));
  return used.length === offered.length - 1 ? offered : used;
}

export const dockPages = () => selectDockPages(interfaceState.get().dockScreens, workspace.get());

export function useDockPages(): Page[] {
  const stored = usePreference("dockScreens");
  return useWorkspace((workspace) => selectDockPages(stored, workspace));
}

export function toggleInDock(page: Page) {
  const stored = split(interfaceState.get().dockScreens);
  const list = stored.some(findPage) ? stored : [...stored, ...dockPages().map(({ id }) => id)];
  savePreference("dockScreens", toggled(list, page));
  savePreference("dockScreensVersion", "2");
}
