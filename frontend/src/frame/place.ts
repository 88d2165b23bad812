import { createStore, useStore } from "../bridge/store";
import { decodePath } from "../parts/entities";

/** The user's location: a page and what it shows. The address has it as `#/chat/42` or `#/settings/folders`. */
export interface Place {
  page: string;
  rest: string[];
}

/** Earlier names of places, which notifications, stored choices and old addresses still contain. */
const moved = new Map([
  ["accounts", ["connections", "accounts"]],
  ["library", ["catalog"]],
  ["promo", ["promotion"]],
]);

export function placeOf(name: string, ...rest: string[]): Place {
  const [page = name, ...further] = moved.get(name) ?? [];
  return { page, rest: [...further, ...rest] };
}

const read = (): Place => {
  const [name = "", ...rest] = location.hash.replace(/^#\/?/, "").split("/").map(decodePath);
  return placeOf(name, ...rest);
};

const place = createStore<Place>(read());

window.addEventListener("hashchange", () => place.set(read()));

/** The user's last place in each page. */
const left = new Map<string, string[]>();
place.subscribe(() => left.set(place.get().page, place.get().rest));

/** Returns where the user left a page. Empty if they are there now. */
export const leftIn = (page: string): string[] => (place.get().page === page ? [] : (left.get(page) ?? []));

export const usePlace = () => useStore(place);
export const currentPlace = () => place.get();
export const followPlace = place.subscribe;

export const address = (page: string, ...rest: string[]) => `#/${[page, ...rest].map(encodeURIComponent).join("/")}`;

/** Counts calls of `go()`, which may lead to the same address, such as to another new chat. */
let ways = 0;

export function go(name: string, ...rest: string[]) {
  ways++;
  const next = placeOf(name, ...rest);
  location.hash = address(next.page, ...next.rest);
  place.set(next);
}

/** Returns a function that tells, after asynchronous work, whether the user is still where they were at this call. */
export function stillHere() {
  const from = location.hash;
  const way = ways;
  return () => location.hash === from && ways === way;
}

/**
 * Returns a function that opens a place after asynchronous work, unless the user has gone elsewhere since this call.
 */
export function wayOn() {
  const isHere = stillHere();
  return (...to: Parameters<typeof go>) => void (isHere() && go(...to));
}

/** Opens a place and focuses a field there, even if the place is already open. */
export function goAndWrite(field: string, ...place: Parameters<typeof go>) {
  go(...place);
  const isHere = stillHere();
  const until = performance.now() + 2000; // the page may have to be loaded
  const look = () => {
    const found = document.querySelector<HTMLElement>(`main ${field}`);
    if (found?.getClientRects().length) found.focus();
    else if (isHere() && performance.now() < until) requestAnimationFrame(look);
  };
  requestAnimationFrame(look);
}
