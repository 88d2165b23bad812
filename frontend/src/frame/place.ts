import { createStore, useStore } from "../bridge/store";

/** Where the person is: a view and what it shows, `#/chat/42` in the address. */
export interface Place {
  view: string;
  rest: string[];
}

const read = (): Place => {
  const [view = "", ...rest] = location.hash.replace(/^#\/?/, "").split("/").map(decodeURIComponent);
  return { view, rest };
};

const place = createStore<Place>(read());

window.addEventListener("hashchange", () => place.set(read()));

/** Where the person last was in each view. */
const left = new Map<string, string[]>();
place.subscribe(() => left.set(place.get().view, place.get().rest));

export const usePlace = () => useStore(place);
export const currentPlace = () => place.get();

export const address = (view: string, ...rest: string[]) => `#/${[view, ...rest].map(encodeURIComponent).join("/")}`;

/** The way back into a view; from inside the view it leads to its start. */
export const wayBack = (view: string): string[] => (place.get().view === view ? [] : (left.get(view) ?? []));

export function go(view: string, ...rest: string[]) {
  location.hash = address(view, ...rest);
  place.set({ view, rest });
}
