import { type KeyboardEvent, type PointerEvent, type ReactNode, useRef, useState } from "react";
import css from "./SplitPanes.module.css";

interface Props {
  /** Key under which the width is stored on this computer. */
  id: string;
  label: string;
  side: ReactNode;
  children: ReactNode;
  /** Puts the side pane at the end. */
  end?: boolean;
  width?: number;
  min?: number;
  max?: number;
  /** The pane to show in a narrow window, which has space for only one. */
  narrow?: "side" | "main";
  /** Shows only this pane. The other one keeps its state. */
  only?: "side" | "main";
}

/** Default width of the side pane. A wide window has space for complete titles. */
const defaultWidth = () => Math.round(Math.min(400, Math.max(300, window.innerWidth * 0.2)));

function readStoredWidth(key: string, fallback: number) {
  try {
    return Number(localStorage.getItem(key)) || fallback;
  } catch {
    return fallback;
  }
}

/** Two panes with a border that can be moved by pointer and arrow keys. */
export function SplitPanes({
  id,
  label,
  side,
  children,
  end,
  width: defaultSize = defaultWidth(),
  min = 220,
  max = 560,
  narrow = "main",
  only,
}: Props) {
  const key = `tavrel:pane:${id}`;
  const [width, setWidth] = useState(() => readStoredWidth(key, defaultSize));
  const moving = useRef<{ x: number; width: number }>(undefined);
  const direction = end ? -1 : 1;

  const change = (next: number) => {
    const fitting = Math.round(Math.min(max, Math.max(min, next)));
    setWidth(fitting);
    return fitting;
  };
  const storeWidth = (value: number) => {
    try {
      localStorage.setItem(key, String(value));
    } catch {
      // Ignored: only the width is lost at the next start.
    }
  };
  const move = (event: PointerEvent) =>
    moving.current && change(moving.current.width + (event.clientX - moving.current.x) * direction);
  const press = (event: KeyboardEvent) => {
    const step = { ArrowLeft: -16, ArrowRight: 16 }[event.key];
    if (!step) return;
    event.preventDefault();
    storeWidth(change(width + step * direction));
  };

  return (
    <div className={css.panes} data-end={end || undefined} data-narrow={only ?? narrow} data-only={only}>
      <div className={css.side} style={{ width }}>
        {side}
      </div>
      <div
        role="separator"
        aria-orientation="vertical"
        aria-label={label}
        aria-valuenow={width}
        aria-valuemin={min}
        aria-valuemax={max}
        tabIndex={0}
        className={css.border}
        onKeyDown={press}
        onDoubleClick={() => storeWidth(change(defaultSize))}
        onPointerDown={(event) => {
          event.currentTarget.setPointerCapture(event.pointerId);
          moving.current = { x: event.clientX, width };
        }}
        onPointerMove={move}
        onPointerUp={() => {
          moving.current = undefined;
          storeWidth(width);
        }}
      />
      <div className={css.main}>{children}</div>
    </div>
  );
}
