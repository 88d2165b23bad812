import { Ellipsis } from "lucide-react";
import { Symbol } from "../design/Symbol";
import { Menu } from "../parts/Menu";
import { formatNumber, t } from "../texts";
import css from "./Dock.module.css";
import { allActions, runAction } from "./actions";
import { offeredPages, useAdvanced, useCompactDock, useDockPages, useNarrowWindow } from "./modes";
import type { Page } from "./pages";
import { address, go, openAt, usePlace, wayTo } from "./place";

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
      <Symbol size={26} />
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

function MoreButton({ onPress, ...rest }: OpenerProps) {
  const label = t("More pages", "Další stránky");
  return (
    <button type="button" {...rest} className={css.item} data-tip={label} data-tip-side="right" onClick={onPress}>
      <Ellipsis aria-hidden />
      <span>{label}</span>
    </button>
  );
}

function Item({ page, chosen }: { page: Page; chosen: boolean }) {
  const name = page.name();
  // A page always has the same parts, and with them the same hooks.
  const count = Object.values(page.parts).reduce((sum, { useCount }) => sum + (useCount?.() ?? 0), 0);
  return (
    <a
      href={address(...wayTo(page))}
      className={css.item}
      aria-current={chosen ? "page" : undefined}
      data-tip={name}
      data-tip-side="right"
    >
      <page.icon aria-hidden />
      <span>{name}</span>
      {count > 0 && (
        <b>
          {formatNumber(count)}
          <i className="only-spoken"> {t("waiting for you", "čeká na vás")}</i>
        </b>
      )}
    </a>
  );
}

export function Dock() {
  const current = openAt(usePlace()).page;
  const compact = [useCompactDock(), useNarrowWindow()].some(Boolean);
  useAdvanced();
  const chosen = useDockPages();
  const all = offeredPages();
  const more = all.filter((page) => !page.foot && !chosen.includes(page));
  const draw = (page: Page) => <Item key={page.id} page={page} chosen={page === current} />;
  return (
    <nav className={css.dock} data-compact={compact || undefined} aria-label={t("Pages", "Stránky")}>
      <Menu items={mainMenu()}>
        <MenuButton />
      </Menu>
      <div className={css.items}>
        {all.filter((page) => chosen.includes(page) || (page === current && !page.foot)).map(draw)}
        {more.length > 0 && (
          <Menu
            placement="right-start"
            items={[
              ...more.map((page) => ({ label: page.name(), icon: page.icon, onChoose: () => go(...wayTo(page)) })),
              null,
              { label: t("Choose the pages…", "Vybrat stránky…"), onChoose: () => go("settings", "general") },
            ]}
          >
            <MoreButton />
          </Menu>
        )}
      </div>
      {all.filter(({ foot }) => foot).map(draw)}
    </nav>
  );
}
