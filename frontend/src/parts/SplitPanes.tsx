import { type KeyboardEvent, type PointerEvent, type ReactNode, useRef, useState } from "react";
import css from "./SplitPanes.module.css";

interface Props {
  /** Names the place where the width is remembered on this computer. */
  id: string;
  label: string;
  side: ReactNode;
  children: ReactNode;
  /** The side pane stands at the end instead of the start. */
  end?: boolean;
  width?: number;
  min?: number;
  max?: number;
  /** In a narrow window only one of the two is shown. */
  narrow?: "side" | "main";
  /** Now only this one is shown; the other stays as it is. */
  only?: "side" | "main";
}

/** A wide window has room for whole titles. */
const usualWidth = () => Math.round(Math.min(400, Math.max(300, window.innerWidth * 0.2)));

function recall(key: string, fallback: number) {
  try {
    return Number(localStorage.getItem(key)) || fallback;
  } catch {
    return fallback;
  }
}

/** A side pane and the main one, with a border that can be moved by pointer and by arrow keys. */
export function SplitPanes({
  id,
  label,
  side,
  children,
  end,
  width: usual = usualWidth(),
  min = 220,
  max = 560,
  narrow = "main",
  only,
}: Props) {
  const key = `tavrel:pane:${id}`;
  const [width, setWidth] = useState(() => recall(key, usual));
  const moving = useRef<{ x: number; width: number }>(undefined);
  const direction = end ? -1 : 1;

  const change = (next: number) => {
    const fitting = Math.round(Math.min(max, Math.max(min, next)));
    setWidth(fitting);
    return fitting;
  };
  const remember = (value: number) => {
    try {
      localStorage.setItem(key, String(value));
    } catch {
      // The width is only forgotten at the next start.
    }
  };
  const move = (event: PointerEvent) =>
    moving.current && change(moving.current.width + (event.clientX - moving.current.x) * direction);
  const press = (event: KeyboardEvent) => {
    const step = { ArrowLeft: -16, ArrowRight: 16 }[event.key];
    if (!step) return;
    event.preventDefault();
    remember(change(width + step * direction));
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
        onDoubleClick={() => remember(change(usual))}
        onPointerDown={(event) => {
          event.currentTarget.setPointerCapture(event.pointerId);
          moving.current = { x: event.clientX, width };
        }}
        onPointerMove={move}
        onPointerUp={() => {
          moving.current = undefined;
          remember(width);
        }}
      />
      <div className={css.main}>{children}</div>
    </div>
  );
}
