import { type ReactNode, type RefObject, useId, useLayoutEffect, useRef, useState } from "react";
import css from "./Asking.module.css";
import { Button } from "./Button";
import { goOnAt } from "./focus";
import { showInLine } from "./unseen";

const pause = 500;
const still = 8;

/** When the person last scrolled the page, or it glided on from there. */
let scrolled = -Infinity;
const isScrolled = () => performance.now() - scrolled < pause;
const noteScroll = ({ type }: Event) => {
  if (type !== "scroll" || isScrolled()) scrolled = performance.now();
};
for (const type of ["wheel", "touchmove", "scroll"])
  addEventListener(type, noteScroll, { capture: true, passive: true });

/**
 * A press is meant for what the person saw when they began it. Answers take none for half a second after they appeared
 * or moved by themselves: give `ref` and `onClickCapture` to what holds them.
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
    style: settled ? undefined : { pointerEvents: "none" as const },
    onClickCapture: (event: React.MouseEvent) => {
      // The keyboard answers what has the focus, wherever that has moved.
      const byKeyboard = event.detail === 0;
      if (byKeyboard ? performance.now() - place.current.appeared >= pause : rests()) return;
      event.preventDefault();
      event.stopPropagation();
      setSettled(false);
    },
  };
}

/** Holds a button that takes no press that was meant for what stood there before. */
export function Settled({ children }: { children: ReactNode }) {
  const place = useRef<HTMLSpanElement>(null);
  return (
    <span ref={place} {...useSettled(place)}>
      {children}
    </span>
  );
}

/** Whoever has answered goes on with the next question, else where they write. */
function goOn() {
  const next = ["[data-asking] footer button", "main textarea", "main"];
  goOnAt(next.map((place) => document.querySelector<HTMLElement>(place)).find(Boolean));
}

export interface Answer {
  label: string;
  tone?: "agent" | "quiet";
  onPress: () => unknown;
  /** What the answer means beyond its label: the id of the text that says so. */
  describedBy?: string;
}

interface AskingProps {
  title: string;
  /** What it is about, such as a path. Who hears the page hears it with each answer. */
  about?: string;
  children?: ReactNode;
  /** The usual one first. */
  answers: Answer[];
}

/** An agent waits for the person's word. Whatever they say yes to stands in it whole, as a `PlainText`. */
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
