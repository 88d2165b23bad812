import { createStore, useStore } from "../bridge/store";

/** A view that is open over one of the dock's pages, or beside it on large screens. */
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

// Places are stored only in the history state, since the address contains the computer's key if the page comes from a
// relay.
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

/** Replaces the open view, for example with another chat of the same agent. */
export function openInstead(opened: Opened | undefined) {
  const next = { ...place.get(), opened };
  history.replaceState(next, "");
  place.set(next);
}

export const goBack = () => history.back();
