import { type KeyboardEvent, type PointerEvent, useRef } from "react";
import { t } from "../../texts";
import { type LibraryCopy, smallPictureUrl } from "./media";
import css from "./editor.module.css";

interface Props {
  label: string;
  pieces: readonly LibraryCopy[];
  current: number;
  /** Text in the corner of a piece, such as its duration. */
  note?: (copy: LibraryCopy) => string;
  onPress: (index: number) => void;
  /** Set if the order can be changed. */
  onMove?: (from: number, to: number) => void;
}

/** Pieces side by side. They are reordered by dragging, or with Alt and the arrow keys. */
export function Pieces({ label, pieces, current, note, onPress, onMove }: Props) {
  const list = useRef<HTMLOListElement>(null);
  const drag = useRef<{ x: number; index: number; moved: boolean }>(undefined);

  const indexAt = (x: number) => {
    const edges = [...list.current!.children].map((item) => item.getBoundingClientRect());
    const index = edges.findIndex(({ right }) => x < right);
    return index < 0 ? edges.length - 1 : index;
  };
  const handleDrag = (event: PointerEvent) => {
    const from = drag.current;
    if (!from || !onMove) return;
    if (Math.abs(event.clientX - from.x) > 6) from.moved = true;
    const to = indexAt(event.clientX);
    if (!from.moved || to === from.index) return;
    onMove(from.index, to);
    from.index = to;
  };
  const press = (event: KeyboardEvent, index: number) => {
    const step = { ArrowLeft: -1, ArrowRight: 1 }[event.key];
    const to = index + (step ?? 0);
    if (!step || !pieces[to]) return;
    event.preventDefault();
    if (event.altKey && onMove) onMove(index, to);
    list.current!.querySelectorAll<HTMLElement>("button")[to]?.focus();
    onPress(to);
  };
  return (
    <ol
      ref={list}
      className={css.pieces}
      aria-label={label}
      onPointerMove={handleDrag}
      onPointerUp={() => (drag.current = undefined)}
      onPointerCancel={() => (drag.current = undefined)}
    >
      {pieces.map((piece, index) => (
        <li key={piece.id}>
          <button
            type="button"
            aria-current={index === current || undefined}
            aria-label={[index + 1, piece.name, note?.(piece)].filter(Boolean).join(", ")}
            data-tip={
              onMove && pieces.length > 1 ? t("Drag to change the order", "Pořadí změníte přetažením") : undefined
            }
            onPointerDown={(event) => {
              drag.current = { x: event.clientX, index, moved: false };
              event.currentTarget.setPointerCapture(event.pointerId);
            }}
            onClick={() => onPress(index)}
            onKeyDown={(event) => press(event, index)}
          >
            <img src={smallPictureUrl(piece.id)} alt="" draggable={false} />
            {note && <span>{note(piece)}</span>}
          </button>
        </li>
      ))}
    </ol>
  );
}
