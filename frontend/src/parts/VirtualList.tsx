import { useVirtualizer } from "@tanstack/react-virtual";
import {
  type KeyboardEvent,
  type ReactNode,
  useEffect,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import css from "./VirtualList.module.css";

export interface ListHandle {
  show(index: number): void;
  showEnd(): void;
}

interface Props<Item> {
  label: string;
  items: readonly Item[];
  identify: (item: Item) => string;
  render: (item: Item, index: number) => ReactNode;
  /** The usual height of an item in pixels; the true one is measured. */
  estimate?: number;
  gap?: number;
  /** For rows to choose from: arrow keys go from row to row, and Tab leaves the list. */
  rows?: boolean;
  /** Stays at the newest item as long as the person has not scrolled away from it. */
  followEnd?: boolean;
  /** Called when the last items come into view. */
  onEnd?: () => void;
  handle?: React.Ref<ListHandle>;
}

const nearEnd = 60;

/** A list of any length: only what is in view exists in the page. */
export function VirtualList<Item>({
  label,
  items,
  identify,
  render,
  estimate = 52,
  gap = 2,
  rows: choosing,
  followEnd,
  onEnd,
  handle,
}: Props<Item>) {
  const scroller = useRef<HTMLDivElement>(null);
  const atEnd = useRef(true);
  const list = useVirtualizer({
    count: items.length,
    getScrollElement: () => scroller.current,
    estimateSize: () => estimate,
    getItemKey: (index) => identify(items[index]!),
    gap,
    overscan: 6,
  });
  const rows = list.getVirtualItems();
  const height = list.getTotalSize();

  useImperativeHandle(handle, () => ({
    show: (index) => list.scrollToIndex(index, { align: "auto" }),
    showEnd: () => list.scrollToIndex(items.length - 1, { align: "end" }),
  }));

  useEffect(() => {
    const element = scroller.current;
    if (followEnd && atEnd.current && element) element.scrollTop = element.scrollHeight;
  }, [followEnd, height, items.length]);

  const [current, setCurrent] = useState(0);
  const reachable = rows.some(({ index }) => index === current) ? current : rows[0]?.index;
  useLayoutEffect(() => {
    if (!choosing) return;
    for (const row of scroller.current?.querySelectorAll<HTMLElement>("[data-index]") ?? []) {
      for (const stop of row.querySelectorAll<HTMLElement>("button, a"))
        stop.tabIndex = Number(row.dataset.index) === reachable ? 0 : -1;
    }
  });

  const press = (event: KeyboardEvent) => {
    const from = Number((event.target as HTMLElement).closest<HTMLElement>("[data-index]")?.dataset.index);
    const target = { ArrowDown: from + 1, ArrowUp: from - 1, Home: 0, End: items.length - 1 }[event.key];
    if (target === undefined || !items[target]) return;
    event.preventDefault();
    list.scrollToIndex(target, { align: "auto" });
    setCurrent(target);
    // The row may only come into being with the scrolling.
    const focus = (tries: number) => {
      const row = scroller.current?.querySelector<HTMLElement>(`[data-index="${target}"] :is(button, a)`);
      if (row) row.focus({ preventScroll: true });
      else if (tries > 0) requestAnimationFrame(() => focus(tries - 1));
    };
    focus(10);
  };

  const last = rows.at(-1)?.index;
  const reached = last !== undefined && last >= items.length - 5;
  useEffect(() => {
    if (reached) onEnd?.();
  }, [reached, items.length]);

  return (
    <div
      ref={scroller}
      className={css.scroller}
      onKeyDown={choosing ? press : undefined}
      onFocus={({ target }) =>
        choosing && setCurrent(Number(target.closest<HTMLElement>("[data-index]")?.dataset.index ?? current))
      }
      onScroll={({ currentTarget: element }) =>
        (atEnd.current = element.scrollHeight - element.scrollTop - element.clientHeight < nearEnd)
      }
    >
      <div role="list" aria-label={label} className={css.list} style={{ height }}>
        {rows.map((row) => (
          <div
            key={row.key}
            ref={list.measureElement}
            role="listitem"
            aria-setsize={items.length}
            aria-posinset={row.index + 1}
            data-index={row.index}
            className={css.item}
            style={{ transform: `translateY(${row.start}px)` }}
          >
            {render(items[row.index]!, row.index)}
          </div>
        ))}
      </div>
    </div>
  );
}
