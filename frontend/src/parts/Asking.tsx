import { type ReactNode, type RefObject, useId, useLayoutEffect, useRef, useState } from "react";
import css from "./Asking.module.css";
import { Button } from "./Button";
import { goOnAt } from "./focus";
import { showInLine } from "./unseen";

const pause = 500;
const still = 8;

/** Time of the user's last scroll, including its inertia. */
let scrolled = -Infinity;
const isScrolled = () => performance.now() - scrolled < pause;
const noteScroll = ({ type }: Event) => {
  if (type !== "scroll" || isScrolled()) scrolled = performance.now();
};
for (const type of ["wheel", "touchmove", "scroll"])
  addEventListener(type, noteScroll, { capture: true, passive: true });
addEventListener("click", () => (scrolled = -Infinity)); // what moves now is a result of the click

/**
 * Ignores clicks for half a second after the buttons appear or move without being scrolled, since those were meant for
 * what was there before. Spread the returned props on the element that contains the buttons.
 */
export function useSettled(ref: RefObject<HTMLElement | null>) {
  const place = useRef({ x: Infinity, y: Infinity, moved: 0, appeared: 0 });
  const [settled, setSettled] = useState(false);
  const rests = () => {
    const { x, y } = ref.current!.getBoundingClientRect();
    const now = performance.now();
    const before = place.current;
    if (Math.abs(x - before.x) + Math.abs(y - before.y) > still) {
      const byHand = before.appeared > 0 && isScrolled();
      place.current = { x, y, moved: byHand ? before.moved : now, appeared: before.appeared || now };
    }
    return now - place.current.moved >= pause;
  };
  useLayoutEffect(() => {
    const timer = setInterval(() => setSettled(rests()), pause / 5);
    rests();
    return () => clearInterval(timer);
  }, []);
  return {
    "data-unsettled": settled ? undefined : true,
    // A double click would select the label as text.
    style: settled ? undefined : ({ pointerEvents: "none", WebkitUserSelect: "none" } as const),
    onClickCapture: (event: React.MouseEvent) => {
      // The keyboard always acts on the focused button, even if that has moved.
      const byKeyboard = event.detail === 0;
      if (byKeyboard ? performance.now() - place.current.appeared >= pause : rests()) return;
      event.preventDefault();
      event.stopPropagation();
      setSettled(false);
    },
  };
}

/** Wraps a button that can appear in the place of another one. See useSettled(). */
export function Settled({ children }: { children: ReactNode }) {
  const place = useRef<HTMLSpanElement>(null);
  return (
    <span ref={place} {...useSettled(place)}>
      {children}
    </span>
  );
}

/** Moves the focus to the next question, or else to the message field. */
function goOn() {
  const next = ["[data-asking] footer button", "main textarea", "main"];
  goOnAt(next.map((place) => document.querySelector<HTMLElement>(place)).find(Boolean));
}

export interface Answer {
  label: string;
  tone?: "agent" | "quiet";
  onPress: () => unknown;
  /** Id of a text that explains the answer beyond its label. */
  describedBy?: string;
}

interface AskingProps {
  title: string;
  /** The subject, such as a path. Screen readers read it with each answer. */
  about?: string;
  children?: ReactNode;
  /** The usual answer comes first. */
  answers: Answer[];
}

/** A question from an agent to the user. Everything that they approve must be shown completely, as `PlainText`. */
export function Asking({ title, about, children, answers }: AskingProps) {
  const section = useRef<HTMLElement>(null);
  const footer = useRef<HTMLElement>(null);
  const settled = useSettled(footer);
  const id = useId();
  const what = `${id}-title ${id}-about`;
  useLayoutEffect(() => {
    const element = section.current!;
    return () => void (element.contains(document.activeElement) && setTimeout(goOn));
  }, []);
  return (
    <section
      ref={section}
      data-asking
      className={css.asking}
      role="group"
      aria-label={showInLine([title, about].filter(Boolean).join(" "))}
    >
      <h2 id={`${id}-title`}>{showInLine(title)}</h2>
      <span id={`${id}-about`} hidden>
        {about && showInLine(about)}
      </span>
      {children}
      <footer ref={footer} {...settled}>
        {answers.map(({ label, tone, onPress, describedBy = "" }) => (
          <Button key={label} tone={tone} aria-describedby={`${what} ${describedBy}`.trim()} onPress={onPress}>
            {label}
          </Button>
        ))}
      </footer>
    </section>
  );
}
