import { useVirtualizer } from "@tanstack/react-virtual";
import { type ReactNode, useEffect, useImperativeHandle, useRef } from "react";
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
  /** Stays at the newest item as long as the person has not scrolled away from it. */
  followEnd?: boolean;
  /** Called when the last items come into view. */
  onEnd?: () => void;
  handle?: React.Ref<ListHandle>;
}

const nearEnd = 60;

/** A list of any length: only what is in view exists in the page. */
export function VirtualList<Item>({ label, items, identify, render, estimate = 52, gap = 2, followEnd, onEnd, handle }: Props<Item>) {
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

  const last = rows.at(-1)?.index;
  const reached = last !== undefined && last >= items.length - 5;
  useEffect(() => {
    if (reached) onEnd?.();
  }, [reached, items.length]);

  return (
    <div
      ref={scroller}
      className={css.scroller}
      onScroll={({ currentTarget: element }) => (atEnd.current = element.scrollHeight - element.scrollTop - element.clientHeight < nearEnd)}
    >
      <div role="list" aria-label={label} className={css.list} style={{ height }}>
        {rows.map((row) => (
          <div key={row.key} ref={list.measureElement} role="listitem" aria-setsize={items.length} aria-posinset={row.index + 1} data-index={row.index} className={css.item} style={{ transform: `translateY(${row.start}px)` }}>
            {render(items[row.index]!, row.index)}
          </div>
        ))}
      </div>
    </div>
  );
}
