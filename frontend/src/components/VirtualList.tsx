import { useVirtualizer } from "@tanstack/react-virtual";
import {
  type KeyboardEvent,
  type MouseEvent,
  type ReactNode,
  type UIEvent,
  useCallback,
  useEffect,
  useImperativeHandle,
  useLayoutEffect,
  useRef,
  useState,
} from "react";
import css from "./VirtualList.module.css";
import { hasFocus } from "./focus";

export interface ListHandle {
  /** Scrolls the item to the top and stops following the end. */
  show(index: number): void;
  /** Scrolls only as far as necessary. */
  reveal(index: number): void;
  showEnd(): void;
}

interface Props<Item> {
  label: string;
  items: readonly Item[];
  identify: (item: Item) => string;
  render: (item: Item, index: number) => ReactNode;
  /** Typical height of an item in pixels. The actual height is measured. */
  estimate?: number;
  /**
   * All items have exactly that height. Skips the measurement, which makes lists of thousands of items scroll faster.
   */
  hasFixedHeight?: boolean;
  gap?: number;
  /** The current request, such as a search. When it changes, the list scrolls to the top. */
  resetKey?: unknown;
  /** Rows to choose from: arrow keys move between rows, Tab leaves the list. */
  rows?: boolean;
  /**
   * Called for rows that can be selected. Shift with a navigation key selects a range, Ctrl+A everything. Ctrl+Space
   * works like Ctrl+click.
   */
  onSelectRange?: (from: Item, to: Item, all?: boolean) => void;
  /** Stays at the newest item unless the user scrolls away. */
  followEnd?: boolean;
  /** Called with whether the user has scrolled away from the end that the list follows. */
  onScrolledAway?: (away: boolean) => void;
  /** Called when the last items become visible. */
  onEnd?: () => void;
  /** Called when the first items of a list that follows its end become visible, to load earlier ones. */
  onStart?: () => void;
  /** Called with the first and the last visible item, for lists that load items on demand. */
  onRange?: (first: number, last: number) => void;
  handle?: React.Ref<ListHandle>;
}

const isNearEnd = ({ scrollHeight, scrollTop, clientHeight }: Element) => scrollHeight - scrollTop - clientHeight < 60;

/** List of any length that renders only the visible items. */
export function VirtualList<Item>({
  label,
  items,
  identify,
  render,
  estimate = 52,
  hasFixedHeight,
  gap = 2,
  resetKey,
  rows: choosing,
  onSelectRange,
  followEnd,
  onScrolledAway,
  onEnd,
  onStart,
  onRange,
  handle,
}: Props<Item>) {
  const scroller = useRef<HTMLDivElement>(null);
  const atEnd = useRef(true);
  const latestIdentify = useRef(identify);
  latestIdentify.current = identify;
  // Stable function: a new one on every render would recalculate the positions of all items.
  const getItemKey = useCallback((index: number) => latestIdentify.current(items[index]!), [items]);
  const list = useVirtualizer({
    count: items.length,
    getScrollElement: () => scroller.current,
    estimateSize: () => estimate,
    getItemKey,
    gap,
    overscan: 6,
    anchorTo: onStart ? "end" : "start",
    scrollEndThreshold: -1, // this component decides whether the list follows its end
  });
  const rows = list.getVirtualItems();
  const height = list.getTotalSize();

  useImperativeHandle(handle, () => ({
    show: (index) => {
      atEnd.current = false;
      list.scrollToIndex(index, { align: "start" });
    },
    reveal: (index) => list.scrollToIndex(index, { align: "auto" }),
    showEnd: () => {
      opened.current = false;
      atEnd.current = true;
      onScrolledAway?.(false);
      scroller.current?.scrollTo({ top: scroller.current.scrollHeight });
    },
  }));

  useEffect(() => void (resetKey !== undefined && scroller.current?.scrollTo({ top: 0 })), [resetKey]);

  /**
   * Set after something was expanded. It grows downwards, perhaps later, so the list doesn't scroll until the user
   * continues.
   */
  const opened = useRef(false);
  const detectExpansion = ({ target }: MouseEvent) => {
    const opener = '[aria-expanded="false"]:not([aria-haspopup]), details:not([open]) > summary';
    opened.current = (target as Element).closest(opener) !== null;
    if (opened.current) atEnd.current = false;
  };
  const resumeFollowing = () => void (opened.current = false);

  const updateFollowing = (element: Element, leaves = false) => {
    const ends = isNearEnd(element);
    if (!opened.current) atEnd.current = ends || (atEnd.current && !leaves);
    onScrolledAway?.(!atEnd.current && !ends);
  };

  const stayAtEnd = () => {
    const element = scroller.current;
    if (!followEnd || !element) return;
    if (atEnd.current) element.scrollTop = element.scrollHeight;
    else updateFollowing(element); // the content below may be gone
  };
  useEffect(stayAtEnd, [followEnd, height, items.length]);
  useEffect(() => {
    if (!followEnd) return;
    // Content below the list can grow, too, such as a message field.
    const watch = new ResizeObserver(stayAtEnd);
    watch.observe(scroller.current!);
    return () => watch.disconnect();
  }, [followEnd]);

  const before = useRef({ scrollTop: 0, scrollHeight: 0, clientHeight: 0 });
  const handleScroll = ({ currentTarget }: UIEvent<HTMLElement>) => {
    const { scrollTop, scrollHeight, clientHeight } = currentTarget;
    // Only the user scrolls up, unless items were measured as shorter or an element below the list has closed.
    const isScrollingUp =
      scrollTop < before.current.scrollTop &&
      scrollHeight >= before.current.scrollHeight &&
      clientHeight <= before.current.clientHeight;
    before.current = { scrollTop, scrollHeight, clientHeight };
    updateFollowing(currentTarget, isScrollingUp);
  };

  const [current, setCurrent] = useState(0);
  const reachable = rows.some(({ index }) => index === current) ? current : rows[0]?.index;
  useLayoutEffect(() => {
    if (!choosing) return;
    for (const row of scroller.current?.querySelectorAll<HTMLElement>("[data-index]") ?? []) {
      for (const stop of row.querySelectorAll<HTMLElement>("button, a"))
        stop.tabIndex = Number(row.dataset.index) === reachable ? 0 : -1;
    }
  });

  const focus = (target: number, what: string) => {
    // The item may not be rendered until the list has scrolled.
    const focusWhenRendered = (tries: number) => {
      if (!hasFocus(scroller.current)) return; // the user has moved the focus elsewhere
      const item = scroller.current?.querySelector<HTMLElement>(`[data-index="${target}"] ${what}`);
      if (item && item.tabIndex < 0) item.tabIndex = -1; // makes the item focusable
      if (item) item.focus({ preventScroll: true });
      else if (tries > 0) requestAnimationFrame(() => focusWhenRendered(tries - 1));
    };
    focusWhenRendered(10);
  };

  const handleRowKeys = (event: KeyboardEvent) => {
    if (event.defaultPrevented) return; // handled by the menu of a row
    const from = Number((event.target as HTMLElement).closest<HTMLElement>("[data-index]")?.dataset.index);
    if (onSelectRange && (event.ctrlKey || event.metaKey) && (event.key === "a" || event.key === " ")) {
      event.preventDefault();
      if (event.key === "a") return onSelectRange(items[0]!, items.at(-1)!, true);
      // The button's own click would come on keyup, when Ctrl may already be released.
      event.target.dispatchEvent(new MouseEvent("click", { ctrlKey: true, bubbles: true, cancelable: true }));
      return;
    }
    const target = { ArrowDown: from + 1, ArrowUp: from - 1, Home: 0, End: items.length - 1 }[event.key];
    if (target === undefined || !items[target]) return;
    event.preventDefault();
    if (event.shiftKey) onSelectRange?.(items[from]!, items[target]!);
    list.scrollToIndex(target, { align: "auto" });
    setCurrent(target);
    focus(target, ":is(button, a)");
  };

  /** Moves the focus from message to message, so that screen readers read each as a whole. */
  const focusNextItem = (event: KeyboardEvent) => {
    const step = { ArrowDown: 1, ArrowUp: -1 }[event.key];
    const at = event.target as HTMLElement;
    if (!step || event.defaultPrevented || at.matches("input, textarea, [aria-haspopup]")) return;
    const item = at.closest<HTMLElement>("[data-index]");
    const visibleRange = list.range;
    const from = item
      ? Number(item.dataset.index) + (step < 0 && at !== item.firstElementChild ? 1 : 0)
      : step < 0
        ? (visibleRange?.endIndex ?? 0) + 1
        : (visibleRange?.startIndex ?? 0) - 1;
    const target = from + step;
    if (!items[target]) return;
    event.preventDefault();
    atEnd.current = false;
    list.scrollToIndex(target, { align: "start" });
    focus(target, "> *");
  };

  const first = rows[0]?.index;
  const last = rows.at(-1)?.index;
  useEffect(() => {
    if (first !== undefined && last !== undefined) onRange?.(first, last);
  }, [first, last]);
  const isEndVisible = last !== undefined && last >= items.length - 5;
  useEffect(() => {
    if (isEndVisible) onEnd?.();
  }, [isEndVisible, items.length]);
  const isStartVisible = first !== undefined && first < 20;
  useEffect(() => {
    const element = scroller.current;
    // Ignores the first items that appear briefly before the list scrolls to its end.
    if (isStartVisible && element && (!atEnd.current || element.scrollHeight <= element.clientHeight)) onStart?.();
  }, [isStartVisible, items.length]);

  return (
    <div
      ref={scroller}
      className={css.scroller}
      onKeyDown={choosing ? handleRowKeys : focusNextItem}
      onFocus={({ target }) =>
        choosing && setCurrent(Number(target.closest<HTMLElement>("[data-index]")?.dataset.index ?? current))
      }
      tabIndex={choosing ? undefined : 0}
      onScroll={handleScroll}
      onClickCapture={detectExpansion}
      onKeyDownCapture={resumeFollowing}
      onWheel={resumeFollowing}
      onPointerDown={resumeFollowing}
    >
      <div role="list" aria-label={label} className={css.list} style={{ height }}>
        {rows.map((row) => (
          <div
            key={row.key}
            ref={hasFixedHeight ? undefined : list.measureElement}
            role="listitem"
            aria-setsize={items.length}
            aria-posinset={row.index + 1}
            data-index={row.index}
            className={css.item}
            style={{ transform: `translateY(${row.start}px)`, height: hasFixedHeight ? estimate : undefined }}
          >
            {render(items[row.index]!, row.index)}
          </div>
        ))}
      </div>
    </div>
  );
}
