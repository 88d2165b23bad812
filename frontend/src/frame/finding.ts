import type { Page, Part } from "./page";
import { firstPage, pages } from "./pages";
import { type Place, leftIn, placeOf } from "./place";

export const pageOf = (name: string): Page | undefined => pages.find(({ id }) => id === placeOf(name).page);

/** Returns the target of a page's links and shortcuts: where the user left the page, or its start. */
export const wayTo = ({ id, anew }: Page): [page: string, ...rest: string[]] => [id, ...(anew ? [] : leftIn(id))];

/** Returns the page and the part at a place, and the rest of the address, which is for the part. */
export function openAt({ page: id, rest }: Place): { page: Page; name: string; part: Part; rest: string[] } {
  const page = pageOf(id) ?? firstPage;
  const [wanted = "", ...further] = rest;
  if (Object.hasOwn(page.parts, wanted)) return { page, name: wanted, part: page.parts[wanted]!, rest: further };
  const [name, part] = Object.entries(page.parts)[0]!;
  return { page, name, part, rest };
}
