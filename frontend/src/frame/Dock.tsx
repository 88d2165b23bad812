import { Ellipsis } from "lucide-react";
import { BrandSymbol } from "../design/BrandSymbol";
import { Menu } from "../components/Menu";
import { formatNumber, t } from "../texts";
import css from "./Dock.module.css";
import { allActions, runAction } from "./actions";
import { useAdvanced, useCompactDock, useNarrowWindow } from "./modes";
import { offeredPages, useDockPages } from "./dockPages";
import { pages } from "./pages";
import type { Page } from "./page";
import { linkTo, navigate, useRoute } from "./route";
import { matchRoute, routeTo } from "./pageLookup";

interface OpenerProps {
  onPress?: (event: React.MouseEvent<HTMLButtonElement>) => unknown;
}

function MenuButton({ onPress, ...rest }: OpenerProps) {
  return (
    <button
      type="button"
      {...rest}
      className={css.brand}
      aria-label={t("Tavrel menu", "Nabídka Tavrel")}
      onClick={onPress}
    >
      <BrandSymbol size={26} />
      <span>Tavrel</span>
    </button>
  );
}

function mainMenu() {
  return allActions()
    .filter(({ menu }) => menu)
    .map((action) => ({
      label: action.label(),
      icon: action.icon,
      shortcut: action.shortcut,
      checked: action.checked?.(),
      onChoose: () => runAction(action),
    }));
}

const Count = ({ of }: { of: number }) =>
  of > 0 && (
    <b>
      {formatNumber(of)}
      <i className="only-spoken"> {t("waiting for you", "čeká na vás")}</i>
    </b>
  );

/** Returns the attributes for a tooltip with the name, since the compact dock shows only icons. */
const tip = (name: string, compact: boolean) => (compact ? { "data-tip": name, "data-tip-side": "right" } : {});

function MoreButton({ count, compact, onPress, ...rest }: OpenerProps & { count: number; compact: boolean }) {
  const label = t("More pages", "Další stránky");
  return (
    <button type="button" {...rest} className={css.item} {...tip(label, compact)} onClick={onPress}>
      <Ellipsis aria-hidden />
      <span>{label}</span>
      <Count of={count} />
    </button>
  );
}

interface ItemProps {
  page: Page;
  chosen: boolean;
  count: number;
  compact: boolean;
}

function Item({ page, chosen, count, compact }: ItemProps) {
  const name = page.name();
  return (
    <a
      href={linkTo(...routeTo(page))}
      className={css.item}
      aria-current={chosen ? "page" : undefined}
      {...tip(name, compact)}
      // A click on the current page's link leaves the focus where the user is writing.
      onMouseDown={(event) => chosen && event.preventDefault()}
    >
      <page.icon aria-hidden />
      <span>{name}</span>
      <Count of={count} />
    </a>
  );
}

/**
 * Returns a function that tells how many things wait for the user on a page. The list of pages never changes, so the
 * hooks are always the same.
 */
function useCounts() {
  const counts = new Map<Page, number>();
  for (const page of pages)
    counts.set(
      page,
      Object.values(page.parts).reduce((sum, { useCount }) => sum + (useCount?.() ?? 0), 0),
    );
  return (page: Page) => counts.get(page)!;
}

export function Dock() {
  const current = matchRoute(useRoute()).page;
  const compact = [useCompactDock(), useNarrowWindow()].some(Boolean);
  useAdvanced();
  const dockPages = useDockPages();
  const countOf = useCounts();
  const all = offeredPages();
  const shown = all.filter((page) => !page.atBottom && (dockPages.includes(page) || page === current));
  const more = all.filter((page) => !page.atBottom && !shown.includes(page));
  const renderItem = (page: Page) => (
    <Item key={page.id} page={page} chosen={page === current} count={countOf(page)} compact={compact} />
  );
  return (
    <nav className={css.dock} data-compact={compact || undefined} aria-label={t("Pages", "Stránky")}>
      <Menu items={mainMenu()}>
        <MenuButton />
      </Menu>
      <div className={css.items}>
        <div>{shown.filter(({ starred }) => starred).map(renderItem)}</div>
        <div>
          {shown.filter(({ starred }) => !starred).map(renderItem)}
          {more.length > 0 && (
            <Menu
              placement="right-start"
              items={[
                ...more.map((page) => ({
                  label: page.name(),
                  hint: page.hint?.(),
                  icon: page.icon,
                  count: countOf(page),
                  onChoose: () => navigate(...routeTo(page)),
                })),
                null,
                { label: t("Choose pages…", "Vybrat stránky…"), onChoose: () => navigate("settings", "general") },
              ]}
            >
              <MoreButton compact={compact} count={more.reduce((sum, page) => sum + countOf(page), 0)} />
            </Menu>
          )}
        </div>
      </div>
      {all.filter(({ atBottom }) => atBottom).map(renderItem)}
    </nav>
  );
}
