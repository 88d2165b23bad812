import { type ReactNode, type RefObject, useId, useLayoutEffect, useRef, useState } from "react";
import css from "./QuestionCard.module.css";
import { Button } from "./Button";
import { moveFocusTo } from "./focus";
import { markInvisibleInLine } from "./invisibleCharacters";

const guardTime = 500;
const maxShift = 8;

/** Time of the user's last scroll, including its inertia. */
let scrolledAt = -Infinity;
const isScrolling = () => performance.now() - scrolledAt < guardTime;
const recordScroll = ({ type }: Event) => {
  if (type !== "scroll" || isScrolling()) scrolledAt = performance.now();
};
for (const type of ["wheel", "touchmove", "scroll"])
  addEventListener(type, recordScroll, { capture: true, passive: true });
addEventListener("click", () => (scrolledAt = -Infinity)); // what moves now is a result of the click

/**
 * Ignores clicks for half a second after the buttons appear or move without being scrolled, since those were meant for
 * what was there before. Spread the returned props on the element that contains the buttons.
 */
export function useClickGuard(ref: RefObject<HTMLElement | null>) {
  const position = useRef({ x: Infinity, y: Infinity, movedAt: 0, appearedAt: 0 });
  const [settled, setSettled] = useState(false);
  const checkStability = () => {
    const { x, y } = ref.current!.getBoundingClientRect();
    const now = performance.now();
    const before = position.current;
    if (Math.abs(x - before.x) + Math.abs(y - before.y) > maxShift) {
      const byUser = before.appearedAt > 0 && isScrolling();
      position.current = { x, y, movedAt: byUser ? before.movedAt : now, appearedAt: before.appearedAt || now };
    }
    return now - position.current.movedAt >= guardTime;
  };
  useLayoutEffect(() => {
    const timer = setInterval(() => setSettled(checkStability()), guardTime / 5);
    checkStability();
    return () => clearInterval(timer);
  }, []);
  return {
    "data-unsettled": settled ? undefined : true,
    // A double click would select the label as text.
    style: settled ? undefined : ({ pointerEvents: "none", WebkitUserSelect: "none" } as const),
    onClickCapture: (event: React.MouseEvent) => {
      // The keyboard always acts on the focused button, even if that has moved.
      const byKeyboard = event.detail === 0;
      if (byKeyboard ? performance.now() - position.current.appearedAt >= guardTime : checkStability()) return;
      event.preventDefault();
      event.stopPropagation();
      setSettled(false);
    },
  };
}

/** Wraps a button that can appear in the place of another one. See useClickGuard(). */
export function ClickGuard({ children }: { children: ReactNode }) {
  const wrapper = useRef<HTMLSpanElement>(null);
  return (
    <span ref={wrapper} {...useClickGuard(wrapper)}>
      {children}
    </span>
  );
}

/** Moves the focus to the next question, or else to the message field. */
function focusNextQuestion() {
  const next = ["[data-asking] footer button", "main textarea", "main"];
  moveFocusTo(next.map((selector) => document.querySelector<HTMLElement>(selector)).find(Boolean));
}

export interface AnswerOption {
  label: string;
  tone?: "agent" | "quiet";
  onPress: () => unknown;
  /** Id of a text that explains the answer beyond its label. */
  describedBy?: string;
}

interface QuestionCardProps {
  title: string;
  /** The subject, such as a path. Screen readers read it with each answer. */
  about?: string;
  children?: ReactNode;
  /** The usual answer comes first. */
  answers: AnswerOption[];
}

/** A question from an agent to the user. Everything that they approve must be shown completely, as `PlainText`. */
export function QuestionCard({ title, about, children, answers }: QuestionCardProps) {
  const section = useRef<HTMLElement>(null);
  const footer = useRef<HTMLElement>(null);
  const clickGuard = useClickGuard(footer);
  const id = useId();
  const what = `${id}-title ${id}-about`;
  useLayoutEffect(() => {
    const element = section.current!;
    return () => void (element.contains(document.activeElement) && setTimeout(focusNextQuestion));
  }, []);
  return (
    <section
      ref={section}
      data-asking
      className={css.card}
      role="group"
      aria-label={markInvisibleInLine([title, about].filter(Boolean).join(" "))}
    >
      <h2 id={`${id}-title`}>{markInvisibleInLine(title)}</h2>
      <span id={`${id}-about`} hidden>
        {about && markInvisibleInLine(about)}
      </span>
      {children}
      <footer ref={footer} {...clickGuard}>
        {answers.map(({ label, tone, onPress, describedBy = "" }) => (
          <Button key={label} tone={tone} aria-describedby={`${what} ${describedBy}`.trim()} onPress={onPress}>
            {label}
          </Button>
        ))}
      </footer>
    </section>
  );
}
