import type { Page, Part } from "./page";
import { firstPage, pages } from "./pages";
import { type Place, leftIn, placeOf } from "./place";

export const pageOf = (name: string): Page | undefined => pages.find(({ id }) => id === placeOf(name).page);

/** Where the dock, the pins and the shortcuts of a page lead: back to what the person left there, or to its start. */
export const wayTo = ({ id, anew }: Page): [page: string, ...rest: string[]] => [id, ...(anew ? [] : leftIn(id))];

/** What stands at a place: the page, its part and what that has to show. */
export function openAt({ page: id, rest }: Place): { page: Page; name: string; part: Part; rest: string[] } {
  const page = pageOf(id) ?? firstPage;
  const [wanted = "", ...further] = rest;
  if (Object.hasOwn(page.parts, wanted)) return { page, name: wanted, part: page.parts[wanted]!, rest: further };
  const [name, part] = Object.entries(page.parts)[0]!;
  return { page, name, part, rest };
}
