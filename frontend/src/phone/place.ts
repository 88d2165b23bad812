import { createStore, useStore } from "../bridge/store";

/** What is open over one of the dock's pages, or beside it where there is room. */
export type Opened =
  | { kind: "chat"; agent: string; conversation?: string }
  | { kind: "post"; id: string }
  | { kind: "project"; id: string }
  | { kind: "newAgent"; project?: string };

export type Page = "reception" | "projects" | "tasks";

interface Place {
  page: Page;
  opened?: Opened;
}

// The address holds the computer's key when the page comes from a relay: places stand in the history alone.
const place = createStore<Place>((history.state as Place | null)?.page ? history.state : { page: "reception" });
history.replaceState(place.get(), "");
window.addEventListener("popstate", ({ state }) => state?.page && place.set(state));

export const usePlace = () => useStore(place);

export function choosePage(page: Page) {
  const next = { ...place.get(), page };
  history.replaceState(next, "");
  place.set(next);
}

export function open(opened: Opened) {
  const next = { ...place.get(), opened };
  history.pushState(next, "");
  place.set(next);
}

/** Takes the place of what is open, such as another chat of the same agent. */
export function openInstead(opened: Opened | undefined) {
  const next = { ...place.get(), opened };
  history.replaceState(next, "");
  place.set(next);
}

export const goBack = () => history.back();
