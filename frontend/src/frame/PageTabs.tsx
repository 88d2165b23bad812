import { useWorkspace } from "../bridge/workspace";
import { LinkList, LinkTabs } from "../components/Links";
import { partsOf, useAdvanced, useSideParts } from "./modes";
import { pages } from "./pages";
import { type Page, type Part, partName } from "./page";
import { linkTo } from "./route";
import { findPage } from "./pageLookup";

/**
 * Links to the parts of a page, and to parts of other pages that users look for here. Needs a `key` for each page,
 * since the pages differ in their hooks.
 */
export function PageTabs({ page, chosen }: { page: Page; chosen: Part }) {
  useAdvanced();
  const Links = useSideParts(page) ? LinkList : LinkTabs;
  useWorkspace(() => partsOf(page).length);
  // A page's parts never change, so the hooks are always the same.
  const counts = new Map(Object.values(page.parts).map((part) => [part, part.useCount?.()]));
  const own = partsOf(page).map(([name, part]) => ({
    href: linkTo(page.id, name),
    label: partName(page, part),
    chosen: part === chosen,
    count: counts.get(part),
  }));
  const elsewhere = pages.flatMap((home) =>
    partsOf(home)
      .filter(([, { alsoOn }]) => alsoOn === page.id)
      .map(([name, part]) => ({ href: linkTo(home.id, name), label: partName(home, part), leadsAway: true })),
  );
  if (own.length + elsewhere.length < 2) return null;
  return <Links label={page.name()} links={[...own, ...elsewhere]} />;
}

/** Returns the addresses of all parts by their names in texts, such as "Settings › Folders". */
export function namedPageLinks(): Map<string, string> {
  const named = new Map<string, string>();
  for (const page of pages)
    for (const [name, part] of Object.entries(page.parts))
      for (const on of [page, part.alsoOn ? findPage(part.alsoOn) : undefined])
        if (on) named.set(`${on.name()} › ${partName(page, part)}`, linkTo(page.id, name));
  return named;
}
