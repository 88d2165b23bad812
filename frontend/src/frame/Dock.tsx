import { Symbol } from "../design/Symbol";
import { Menu } from "../parts/Menu";
import { formatNumber, t } from "../texts";
import css from "./Dock.module.css";
import { allActions, runAction } from "./actions";
import { offered, useAdvanced, useCompactDock, useNarrowWindow } from "./modes";
import { address, usePlace } from "./place";
import { type View, firstView, views, wayTo } from "./views";

function MenuButton({ onPress, ...rest }: { onPress?: (event: React.MouseEvent<HTMLButtonElement>) => unknown }) {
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

function Item({ view, chosen }: { view: View; chosen: boolean }) {
  const name = view.name();
  // A view always has the same hooks.
  const count = view.useCount?.() ?? 0;
  return (
    <a
      href={address(...wayTo(view))}
      className={css.item}
      aria-current={chosen ? "page" : undefined}
      data-tip={name}
      data-tip-side="right"
    >
      <view.icon aria-hidden />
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
  const place = usePlace();
  const compact = [useCompactDock(), useNarrowWindow()].some(Boolean);
  useAdvanced();
  const current = place.view || firstView.id;
  const shown = views.filter(offered);
  const draw = (view: View) => <Item key={view.id} view={view} chosen={view.id === current} />;
  return (
    <nav className={css.dock} data-compact={compact || undefined} aria-label={t("Pages", "Stránky")}>
      <Menu items={mainMenu()}>
        <MenuButton />
      </Menu>
      <div className={css.items}>{shown.filter(({ foot }) => !foot).map(draw)}</div>
      {shown.filter(({ foot }) => foot).map(draw)}
    </nav>
  );
}
