import { ChevronDown } from "lucide-react";
import { type ReactNode, useLayoutEffect, useMemo, useRef, useState } from "react";
import { t } from "../texts";
import { Button } from "./Button";
import css from "./PlainText.module.css";
import { markInvisibleInLine, markInvisible } from "./invisibleCharacters";

/**
 * Shows text from somebody else that an agent will follow: completely, unformatted and with marks for invisible
 * characters.
 */
export function PlainText({ text }: { text: string }) {
  const shown = useMemo(() => markInvisible(text), [text]);
  return <div className={css.text}>{shown}</div>;
}

const valueToText = (value: unknown) =>
  markInvisible(typeof value === "string" ? value : JSON.stringify(value, null, 2));

const hasMembers = (value: unknown): value is Record<string, unknown> =>
  typeof value === "object" && value !== null && !Array.isArray(value);

/** Shows the input of a tool, member by member. */
export function PlainInput({ input }: { input: Record<string, unknown> }) {
  return (
    <dl className={css.input}>
      {Object.entries(input).map(([name, value]) => (
        <div key={name}>
          <dt>{markInvisibleInLine(name)}</dt>
          <dd>{hasMembers(value) ? <PlainInput input={value} /> : valueToText(value)}</dd>
        </div>
      ))}
    </dl>
  );
}

/** Limits the height of a long text in small windows. Shows a button as long as there is more to read. */
export function ScrollableText({ children }: { children: ReactNode }) {
  const box = useRef<HTMLDivElement>(null);
  const [more, setMore] = useState(false);
  const checkOverflow = () => {
    const { scrollHeight, scrollTop, clientHeight } = box.current!;
    setMore(scrollHeight - scrollTop - clientHeight > 4);
  };
  useLayoutEffect(() => {
    const watch = new ResizeObserver(checkOverflow);
    watch.observe(box.current!);
    watch.observe(box.current!.firstElementChild!);
    return () => watch.disconnect();
  }, []);
  return (
    <div className={css.scrollable}>
      <div ref={box} tabIndex={0} onScroll={checkOverflow}>
        <div>{children}</div>
      </div>
      {more && (
        <Button
          size="small"
          icon={ChevronDown}
          onPress={() => box.current!.scrollBy({ top: box.current!.clientHeight * 0.85, behavior: "smooth" })}
        >
          {t("Scroll down to read more", "Text pokračuje")}
        </Button>
      )}
    </div>
  );
}
