import { Check, TriangleAlert, X } from "lucide-react";
import { useEffect, useLayoutEffect, useRef, useState } from "react";
import { speak } from "../bridge/call";
import { createStore, useStore } from "../bridge/store";
import { t } from "../texts";
import { explain } from "../texts/problems";
import { Button, IconButton } from "./Button";
import css from "./Toast.module.css";
import { goOnAt } from "./focus";
import { Ways } from "./Ways";

interface Toast {
  id: number;
  text: string;
  tone: "done" | "problem";
  action?: {
    label: string;
    run: () => unknown;
    /** Happens once the notice is gone and nobody has taken this way back. */
    otherwise?: () => unknown;
  };
}

const toasts = createStore<Toast[]>([]);
let next = 0;

function change(next: Toast[]) {
  const gone = toasts.get().filter((toast) => !next.includes(toast));
  toasts.set(next);
  return Promise.all(gone.map(({ action }) => action?.otherwise?.()));
}

/** Closes them all. What waited for the end of one has happened once the promise is kept. */
export const closeNotices = () => change([]);

const close = (id: number) => void change(toasts.get().filter((toast) => toast.id !== id));

function takeBack({ id, action }: Toast) {
  toasts.set((all) => all.filter((toast) => toast.id !== id));
  return action?.run();
}

function show(toast: Omit<Toast, "id">): number {
  speak([toast.text, toast.action?.label].filter(Boolean).join(". "));
  // The same words twice say nothing new, unless each has a way back of its own.
  const others = toasts.get().filter(({ text, action }) => action || text !== toast.text);
  void change([...others.slice(-4), { ...toast, id: ++next }]);
  return next;
}

/** Says for a moment that something is done, with the way back if there is one. */
export const notify = (text: string, action?: Toast["action"]) => void show({ text, tone: "done", action });

const showProblem = (problem: unknown) => show({ text: explain(problem), tone: "problem" });

/** Shows a failure in the person's words. It stays until it is closed, or for a moment once its page is left. */
export const report = (problem: unknown) => void showProblem(problem);

/** For what a control does: why it failed is shown until the same control succeeds. */
export function useOutcome() {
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
          <Ways text={text} />
        </p>
        {action && (
          <Button size="small" onPress={() => takeBack(toast)}>
            {action.label}
          </Button>
        )}
      </div>
      <IconButton size="small" icon={X} label={t("Close", "Zavřít")} onPress={() => close(id)} />
    </li>
  );
}

interface Spot {
  left: number;
  bottom: number;
}

/** How much that the person may want to press lies where the notices would stand. */
function covers(list: HTMLElement, { left, bottom }: Spot) {
  const isControl = (element: Element) => element.closest("a, button, input, textarea") && !list.contains(element);
  let points = 0;
  for (let y = bottom - list.offsetHeight; y < bottom; y += 12)
    for (let x = left; x < left + list.offsetWidth; x += 24)
      if (document.elementsFromPoint(x, y).some(isControl)) points++;
  return points;
}

/** At the left of the page's foot, at its right, or further up: where there is nothing to press. */
function place(list: HTMLElement) {
  const page = document.querySelector("main")?.getBoundingClientRect() ?? document.body.getBoundingClientRect();
  const margin = 12;
  const start = page.left + margin;
  const end = Math.max(start, page.right - margin - list.offsetWidth);
  const foot = innerHeight - margin;
  const spots: Spot[] = [];
  if (list.style.left) {
    const { left, bottom } = list.getBoundingClientRect();
    if (left >= start && left <= end) spots.push({ left, bottom }); // a longer notice begins further left
  }
  for (let bottom = foot; bottom > foot - page.height / 2; bottom -= 48)
    spots.push({ left: start, bottom }, { left: end, bottom });
  let best = spots[0]!;
  let least = Infinity;
  for (const spot of spots) {
    const covered = covers(list, spot);
    if (covered < least) [best, least] = [spot, covered];
    if (least === 0) break;
  }
  list.style.left = `${best.left}px`;
  list.style.bottom = `${innerHeight - best.bottom}px`;
}

// The end of the window is that of every notice.
window.addEventListener("beforeunload", () => void closeNotices());

/** `page` is what the person looks at, another one each time they go on. */
export function Toasts({ page }: { page?: unknown }) {
  const all = useStore(toasts);
  const list = useRef<HTMLUListElement>(null);
  /** Where somebody was who went from there to a notice, and is again when that is gone. */
  const before = useRef<HTMLElement>(undefined);
  useLayoutEffect(() => {
    const notices = list.current!;
    goOnAt(before.current);
    if (!notices.contains(document.activeElement)) before.current = undefined;
    // Shown anew each time, because a dialog that opened since would otherwise cover it.
    notices.hidePopover();
    if (all.length === 0) return void (notices.style.left = "");
    notices.showPopover();
    place(notices);
    // Often the page changes just after it has said something. What is reached for stays where it is.
    let pause = 100;
    let timer = setTimeout(function look() {
      if (!notices.matches(":hover, :focus-within")) place(notices);
      pause = Math.min(2 * pause, 1600);
      timer = setTimeout(look, pause);
    }, pause);
    // A way back is gone soon, and stands behind all of the page: the next Tab leads there, and on from where one was.
    const lead = ({ key, shiftKey }: KeyboardEvent) => {
      if (key !== "Tab" || shiftKey) return;
      removeEventListener("keydown", lead);
      const at = document.activeElement as HTMLElement;
      // Whoever fills in a form goes on to its next field.
      if (at.matches(":read-write, select") || notices.contains(at)) return;
      if (!all.some(({ action }) => action)) return;
      notices.hidePopover();
      before.current = at;
      notices.showPopover({ source: before.current });
    };
    addEventListener("keydown", lead);
    return () => {
      clearTimeout(timer);
      removeEventListener("keydown", lead);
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
