import { createStore, useStore } from "../bridge/store";

/** A view that is open over one of the dock's pages, or beside it on large screens. */
export type View =
  | { kind: "chat"; agent: string; conversation?: string }
  | { kind: "post"; id: string }
  | { kind: "project"; id: string }
  | { kind: "newAgent"; project?: string };

export type Page = "reception" | "projects" | "tasks";

interface Route {
  page: Page;
  opened?: View;
}

// Places are stored only in the history state, since the address contains the computer's key if the page comes from a
// relay.
const route = createStore<Route>((history.state as Route | null)?.page ? history.state : { page: "reception" });
history.replaceState(route.get(), "");
window.addEventListener("popstate", ({ state }) => state?.page && route.set(state));

export const useRoute = () => useStore(route);

export function choosePage(page: Page) {
  const next = { ...route.get(), page };
  history.replaceState(next, "");
  route.set(next);
}

export function openView(opened: View) {
  const next = { ...route.get(), opened };
  history.pushState(next, "");
  route.set(next);
}

/** Replaces the open view, for example with another chat of the same agent. */
export function replaceView(opened: View | undefined) {
  const next = { ...route.get(), opened };
  history.replaceState(next, "");
  route.set(next);
}

export const goBack = () => history.back();
