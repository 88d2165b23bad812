import { type KeyboardEvent, type PointerEvent, useRef } from "react";
import { formatNumber, t } from "../../texts";
import { formatDuration, maxVideoSeconds } from "./draft";
import css from "./editor.module.css";

interface Props {
  length: number;
  start: number;
  end: number;
  onChange: (part: { start: number; end: number }) => void;
}

const minSeconds = 1;

/** The length of a video, with two handles around the selected part. */
export function TrimSlider({ length, start, end, onChange }: Props) {
  const strip = useRef<HTMLDivElement>(null);
  const drag = useRef<{ x: number; start: number; end: number }>(undefined);
  const toPercent = (seconds: number) => `${(seconds / length) * 100}%`;

  const move = {
    start: (at: number) => onChange({ start: Math.min(Math.max(0, at, end - maxVideoSeconds), end - minSeconds), end }),
    end: (at: number) =>
      onChange({ start, end: Math.max(Math.min(length, at, start + maxVideoSeconds), start + minSeconds) }),
    both: (at: number) => {
      const from = Math.min(Math.max(0, at), length - (end - start));
      onChange({ start: from, end: from + end - start });
    },
  };
  const dragHandlers = (what: keyof typeof move) => ({
    onPointerDown: (event: PointerEvent<HTMLElement>) => {
      event.stopPropagation();
      event.currentTarget.setPointerCapture(event.pointerId);
      drag.current = { x: event.clientX, start, end };
    },
    onPointerMove: (event: PointerEvent<HTMLElement>) => {
      event.stopPropagation(); // a handle is inside the element that moves both
      const from = drag.current;
      if (!from) return;
      const seconds = ((event.clientX - from.x) / strip.current!.clientWidth) * length;
      move[what]((what === "end" ? from.end : from.start) + seconds);
    },
    onPointerUp: () => (drag.current = undefined),
    onPointerCancel: () => (drag.current = undefined),
  });
  const handle = (what: "start" | "end", label: string, value: number) => (
    <span
      role="slider"
      tabIndex={0}
      aria-label={label}
      aria-valuemin={0}
      aria-valuemax={Math.round(length)}
      aria-valuenow={Math.round(value)}
      aria-valuetext={formatDuration(value)}
      data-handle={what}
      onKeyDown={(event: KeyboardEvent) => {
        const step = { ArrowLeft: -1, ArrowDown: -1, ArrowRight: 1, ArrowUp: 1 }[event.key];
        if (!step) return;
        event.preventDefault();
        move[what](value + step * (event.shiftKey ? 0.1 : 1));
      }}
      {...dragHandlers(what)}
    />
  );
  return (
    <div className={css.strip}>
      <div ref={strip}>
        <div style={{ left: toPercent(start), right: `calc(100% - ${toPercent(end)})` }} {...dragHandlers("both")}>
          {handle("start", t("Begins at", "Začíná v"), start)}
          {handle("end", t("Ends at", "Končí v"), end)}
        </div>
      </div>
      <p>
        {t(
          "{0} of {1} seconds",
          "{0} z {1} sekund",
          formatNumber(Math.round(end - start)),
          formatNumber(Math.round(length)),
        )}
      </p>
    </div>
  );
}

interface MomentProps {
  length: number;
  /** Without it, a typical picture is selected automatically. */
  moment?: number;
  onChange: (moment: number) => void;
}

/** The length of a video, with one handle at the moment that becomes a picture. */
export function MomentSlider({ length, moment, onChange }: MomentProps) {
  const choose = (event: PointerEvent<HTMLElement>) => {
    const { left, width } = event.currentTarget.getBoundingClientRect();
    onChange(Math.min(length, Math.max(0, ((event.clientX - left) / width) * length)));
  };
  return (
    <div className={css.strip}>
      <div
        onPointerDown={(event) => {
          event.currentTarget.setPointerCapture(event.pointerId);
          choose(event);
        }}
        onPointerMove={(event) => event.buttons > 0 && choose(event)}
      >
        <span
          role="slider"
          tabIndex={0}
          aria-label={t("Moment", "Okamžik")}
          aria-valuemin={0}
          aria-valuemax={Math.round(length)}
          aria-valuenow={Math.round(moment ?? 0)}
          aria-valuetext={formatDuration(moment ?? 0)}
          data-handle="moment"
          style={{ left: `${((moment ?? 0) / length) * 100}%` }}
          onKeyDown={(event) => {
            const step = { ArrowLeft: -1, ArrowDown: -1, ArrowRight: 1, ArrowUp: 1 }[event.key];
            if (!step) return;
            event.preventDefault();
            onChange(Math.min(length, Math.max(0, (moment ?? 0) + step * (event.shiftKey ? 0.1 : 1))));
          }}
        />
      </div>
      <p>
        {moment === undefined
          ? t("Choose the moment, or let Tavrel find a good one.", "Vyberte okamžik, nebo Tavrel najde dobrý sám.")
          : formatDuration(moment)}
      </p>
    </div>
  );
}
