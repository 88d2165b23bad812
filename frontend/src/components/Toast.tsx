import { Check, TriangleAlert, X } from "lucide-react";
import { useEffect, useLayoutEffect, useRef, useState } from "react";
import { announceInWindow } from "../bridge/call";
import { createStore, useStore } from "../bridge/store";
import { t } from "../texts";
import { explain } from "../texts/problems";
import { Button, IconButton } from "./Button";
import css from "./Toast.module.css";
import { moveFocusTo } from "./focus";
import { TextWithPageLinks } from "./TextWithPageLinks";

interface Toast {
  id: number;
  text: string;
  tone: "done" | "problem";
  action?: {
    label: string;
    run: () => unknown;
    /** Called when the notice closes without this action. */
    onExpire?: () => unknown;
  };
}

const toasts = createStore<Toast[]>([]);
let next = 0;

function change(next: Toast[]) {
  const closed = toasts.get().filter((toast) => !next.includes(toast));
  toasts.set(next);
  return Promise.all(closed.map(({ action }) => action?.onExpire?.()));
}

/** Closes all toasts. The promise resolves when their `onExpire` actions are complete. */
export const closeToasts = () => change([]);

const close = (id: number) => void change(toasts.get().filter((toast) => toast.id !== id));

function runAction({ id, action }: Toast) {
  toasts.set((all) => all.filter((toast) => toast.id !== id));
  return action?.run();
}

function show(toast: Omit<Toast, "id">): number {
  announceInWindow([toast.text, toast.action?.label].filter(Boolean).join(". "));
  // A repeated text replaces the earlier notice, unless that has its own action.
  const others = toasts.get().filter(({ text, action }) => action || text !== toast.text);
  void change([...others.slice(-4), { ...toast, id: ++next }]);
  return next;
}

/** Shows a notice for a few seconds, with an action such as undo. */
export const notify = (text: string, action?: Toast["action"]) => void show({ text, tone: "done", action });

const showProblem = (problem: unknown) => show({ text: explain(problem), tone: "problem" });

/**
 * Shows an error in the user's language. It stays until closed, or for a few seconds after the user leaves the page.
 */
export const report = (problem: unknown) => void showProblem(problem);

/** Returns a function that reports errors of a control's action. The error stays visible until the control succeeds. */
export function useErrorReport() {
  const shown = useRef<number>(undefined);
  return (outcome: unknown) => {
    if (!(outcome instanceof Promise)) return;
    outcome.then(
      () => shown.current && close(shown.current),
      (problem) => (shown.current = showProblem(problem)),
    );
  };
}

function Item({ toast, page }: { toast: Toast; page: unknown }) {
  const { id, text, tone, action } = toast;
  const [first] = useState(page);
  const stays = tone === "problem" && page === first;
  useEffect(() => {
    if (stays) return;
    const timer = setTimeout(() => close(id), action ? 9000 : 4500);
    return () => clearTimeout(timer);
  }, [id, stays, action]);
  const Icon = tone === "problem" ? TriangleAlert : Check;
  return (
    <li className={css.toast} data-tone={tone}>
      <Icon aria-hidden />
      <div>
        <p>
          <TextWithPageLinks text={text} />
        </p>
        {action && (
          <Button size="small" onPress={() => runAction(toast)}>
            {action.label}
          </Button>
        )}
      </div>
      <IconButton size="small" icon={X} label={t("Close", "Zavřít")} onPress={() => close(id)} />
    </li>
  );
}

interface Position {
  left: number;
  bottom: number;
}

/** Counts points where a notice at this position would cover controls. */
function countCoveredPoints(list: HTMLElement, { left, bottom }: Position) {
  const isControl = (element: Element) => element.closest("a, button, input, textarea") && !list.contains(element);
  let points = 0;
  for (let y = bottom - list.offsetHeight; y < bottom; y += 12)
    for (let x = left; x < left + list.offsetWidth; x += 24)
      if (document.elementsFromPoint(x, y).some(isControl)) points++;
  return points;
}

/** Places the notices at the bottom left, the bottom right or further up: where they cover the fewest controls. */
function updatePosition(list: HTMLElement) {
  const page = document.querySelector("main")?.getBoundingClientRect() ?? document.body.getBoundingClientRect();
  const margin = 12;
  const start = page.left + margin;
  const end = Math.max(start, page.right - margin - list.offsetWidth);
  const foot = innerHeight - margin;
  const positions: Position[] = [];
  if (list.style.left) {
    const { left, bottom } = list.getBoundingClientRect();
    if (left >= start && left <= end) positions.push({ left, bottom }); // a longer notice starts further left
  }
  for (let bottom = foot; bottom > foot - page.height / 2; bottom -= 48)
    positions.push({ left: start, bottom }, { left: end, bottom });
  let best = positions[0]!;
  let least = Infinity;
  for (const position of positions) {
    const covered = countCoveredPoints(list, position);
    if (covered < least) [best, least] = [position, covered];
    if (least === 0) break;
  }
  list.style.left = `${best.left}px`;
  list.style.bottom = `${innerHeight - best.bottom}px`;
}

// Closing the window closes all notices.
window.addEventListener("beforeunload", () => void closeToasts());

/** `page` identifies the current page and changes with every navigation. */
export function Toasts({ page }: { page?: unknown }) {
  const all = useStore(toasts);
  const list = useRef<HTMLUListElement>(null);
  /** The element that had the focus before it moved to a notice. It gets the focus back when the notice closes. */
  const before = useRef<HTMLElement>(undefined);
  useLayoutEffect(() => {
    const notices = list.current!;
    moveFocusTo(before.current);
    if (!notices.contains(document.activeElement)) before.current = undefined;
    // Reopened every time, because a dialog opened since would cover it.
    notices.hidePopover();
    if (all.length === 0) return void (notices.style.left = "");
    notices.showPopover();
    updatePosition(notices);
    // Places it again while the page settles, but not while the user points at it or focuses it.
    let pause = 100;
    let timer = setTimeout(function adjustPosition() {
      if (!notices.matches(":hover, :focus-within")) updatePosition(notices);
      pause = Math.min(2 * pause, 1600);
      timer = setTimeout(adjustPosition, pause);
    }, pause);
    // The action is only available for a few seconds and is last in the tab order. So the next Tab leads to it, and
    // from there back.
    const leadTabToToasts = ({ key, shiftKey }: KeyboardEvent) => {
      if (key !== "Tab" || shiftKey) return;
      removeEventListener("keydown", leadTabToToasts);
      const at = document.activeElement as HTMLElement;
      // In a form, Tab leads to the next field.
      if (at.matches(":read-write, select") || notices.contains(at)) return;
      if (!all.some(({ action }) => action)) return;
      notices.hidePopover();
      before.current = at;
      notices.showPopover({ source: before.current });
    };
    addEventListener("keydown", leadTabToToasts);
    return () => {
      clearTimeout(timer);
      removeEventListener("keydown", leadTabToToasts);
    };
  }, [all]);
  const leave = ({ currentTarget, relatedTarget }: React.FocusEvent) => {
    if (!currentTarget.contains(relatedTarget)) before.current = undefined;
  };
  return (
    <ul ref={list} popover="manual" role="status" aria-live="polite" className={css.toasts} onBlur={leave}>
      {all.map((toast) => (
        <Item key={toast.id} toast={toast} page={page} />
      ))}
    </ul>
  );
}
