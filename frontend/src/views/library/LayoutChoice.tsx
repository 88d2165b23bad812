import { useId } from "react";
import { t } from "../../texts";
import { cellsOf } from "./collage";
import { type Layout, layouts } from "./draft";
import { type Shape, shapes } from "./media";
import css from "./editor.module.css";

const names: Record<Layout, () => string> = {
  grid: () => t("Grid", "Mřížka"),
  hero: () => t("One large", "Jedna velká"),
  row: () => t("Side by side", "Vedle sebe"),
  column: () => t("One below the other", "Pod sebou"),
  "before-after": () => t("Before and after", "Před a po"),
};

interface Props {
  layout: Layout;
  shape: Shape;
  count: number;
  onChange: (layout: Layout) => void;
}

/** Selects a layout for this number of photos. Each is drawn in the current shape. */
export function LayoutChoice({ layout, shape, count, onChange }: Props) {
  const group = useId();
  const { width, height } = shapes[shape];
  const cells = (one: Layout) => cellsOf(one, width, height, count);
  // With few photos, several layouts look the same. Each is offered once, by the chosen name if there is one.
  const offeredByCells = new Map<string, Layout>();
  for (const one of [layout, ...layouts]) {
    const key = JSON.stringify(cells(one));
    if (!offeredByCells.has(key) && (one !== "before-after" || count === 2)) offeredByCells.set(key, one);
  }
  const offered = layouts.filter((one) => [...offeredByCells.values()].includes(one));
  return (
    <fieldset className={css.layouts} aria-label={t("Layout", "Rozvržení")}>
      {offered.map((one) => (
        <label key={one} data-tip={names[one]()}>
          <input type="radio" name={group} checked={one === layout} onChange={() => onChange(one)} />
          <svg viewBox={`0 0 ${width} ${height}`} aria-hidden>
            {cells(one).map((cell, index) => (
              <rect key={index} {...cell} />
            ))}
          </svg>
          <span className="only-spoken">{names[one]()}</span>
        </label>
      ))}
    </fieldset>
  );
}
