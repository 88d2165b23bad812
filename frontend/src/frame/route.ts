import { createStore, useStore } from "../bridge/store";
import { decodePath } from "../components/decoding";

/** The user's location: a page and what it shows. The address has it as `#/chat/42` or `#/settings/folders`. */
export interface Route {
  page: string;
  rest: string[];
}

/** Earlier names of pages, which notifications, stored choices and old URLs still contain. */
const redirects = new Map([
  ["accounts", ["connections", "accounts"]],
  ["library", ["catalog"]],
  ["promo", ["promotion"]],
]);

export function routeOf(name: string, ...rest: string[]): Route {
  const [page = name, ...further] = redirects.get(name) ?? [];
  return { page, rest: [...further, ...rest] };
}

const read = (): Route => {
  const [name = "", ...rest] = location.hash.replace(/^#\/?/, "").split("/").map(decodePath);
  return routeOf(name, ...rest);
};

const route = createStore<Route>(read());

window.addEventListener("hashchange", () => route.set(read()));

/** The user's last route in each page. */
const lastRoutes = new Map<string, string[]>();
route.subscribe(() => lastRoutes.set(route.get().page, route.get().rest));

/** Returns where the user left a page. Empty if they are there now. */
export const lastRouteIn = (page: string): string[] => (route.get().page === page ? [] : (lastRoutes.get(page) ?? []));

export const useRoute = () => useStore(route);
export const currentRoute = () => route.get();
export const subscribeToRoute = route.subscribe;

export const linkTo = (page: string, ...rest: string[]) => `#/${[page, ...rest].map(encodeURIComponent).join("/")}`;

/** Counts calls of `navigate()`, which may lead to the same address, such as to another new chat. */
let navigationCount = 0;

export function navigate(name: string, ...rest: string[]) {
  navigationCount++;
  const next = routeOf(name, ...rest);
  location.hash = linkTo(next.page, ...next.rest);
  route.set(next);
}

/** Returns a function that tells, after asynchronous work, whether the user is still where they were at this call. */
export function createRouteCheck() {
  const from = location.hash;
  const count = navigationCount;
  return () => location.hash === from && navigationCount === count;
}

/**
 * Returns a function that works like `navigate()` after asynchronous work, unless the user has navigated since this call.
 */
export function deferNavigation() {
  const isHere = createRouteCheck();
  return (...to: Parameters<typeof navigate>) => void (isHere() && navigate(...to));
}

/** Opens a route and focuses a field there, even if the route is already open. */
export function navigateToField(field: string, ...to: Parameters<typeof navigate>) {
  navigate(...to);
  const isHere = createRouteCheck();
  const until = performance.now() + 2000; // the page may have to be loaded
  const focusWhenRendered = () => {
    const found = document.querySelector<HTMLElement>(`main ${field}`);
    if (found?.getClientRects().length) found.focus();
    else if (isHere() && performance.now() < until) requestAnimationFrame(focusWhenRendered);
  };
  requestAnimationFrame(focusWhenRendered);
}
