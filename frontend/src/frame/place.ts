import { createStore, useStore } from "../bridge/store";
import { decodePath } from "../parts/entities";

/** Where the person is: a page and what it shows, `#/chat/42` or `#/settings/folders` in the address. */
export interface Place {
  page: string;
  rest: string[];
}

/** What notifications, stored choices and earlier addresses call a place that has another name today. */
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

/** Where the person last was in each page. */
const left = new Map<string, string[]>();
place.subscribe(() => left.set(place.get().page, place.get().rest));

/** What the person left there, unless they are there now. */
export const leftIn = (page: string): string[] => (place.get().page === page ? [] : (left.get(page) ?? []));

export const usePlace = () => useStore(place);
export const currentPlace = () => place.get();
export const followPlace = place.subscribe;

export const address = (page: string, ...rest: string[]) => `#/${[page, ...rest].map(encodeURIComponent).join("/")}`;

/** How often the person was led somewhere, which may be where they are: to another new chat, say. */
let ways = 0;

export function go(name: string, ...rest: string[]) {
  ways++;
  const next = placeOf(name, ...rest);
  location.hash = address(next.page, ...next.rest);
  place.set(next);
}

/** Tells after something that takes a moment whether the person is still where they were when this was called. */
export function stillHere() {
  const from = location.hash;
  const way = ways;
  return () => location.hash === from && ways === way;
}

/** Leads on after something that takes a moment, unless the person has gone elsewhere since this was called. */
export function wayOn() {
  const isHere = stillHere();
  return (...to: Parameters<typeof go>) => void (isHere() && go(...to));
}

/** Leads to the field where one writes there, also whoever is beside it already. */
export function goAndWrite(field: string, ...place: Parameters<typeof go>) {
  go(...place);
  const isHere = stillHere();
  const until = performance.now() + 2000; // the page may have to be fetched
  const look = () => {
    const found = document.querySelector<HTMLElement>(`main ${field}`);
    if (found?.getClientRects().length) found.focus();
    else if (isHere() && performance.now() < until) requestAnimationFrame(look);
  };
  requestAnimationFrame(look);
}
