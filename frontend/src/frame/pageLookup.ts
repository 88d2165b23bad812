import type { Page, Part } from "./page";
import { firstPage, pages } from "./pages";
import { type Route, lastRouteIn, routeOf } from "./route";

export const findPage = (name: string): Page | undefined => pages.find(({ id }) => id === routeOf(name).page);

/** Returns the target of a page's links and shortcuts: where the user left the page, or its start. */
export const routeTo = ({ id, opensAtStart }: Page): [page: string, ...rest: string[]] => [
  id,
  ...(opensAtStart ? [] : lastRouteIn(id)),
];

/** Returns the page and the part of a route, and the rest of the route, which is for the part. */
export function matchRoute({ page: id, rest }: Route): { page: Page; name: string; part: Part; rest: string[] } {
  const page = findPage(id) ?? firstPage;
  const [partId = "", ...further] = rest;
  if (Object.hasOwn(page.parts, partId)) return { page, name: partId, part: page.parts[partId]!, rest: further };
  const [name, part] = Object.entries(page.parts)[0]!;
  return { page, name, part, rest };
}
