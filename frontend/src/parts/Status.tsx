import { type ReactNode, useEffect, useRef } from "react";
import { speak } from "../bridge/call";

/** A line that comes or changes by itself, such as how much a search has found: it is read out then. */
export function Status({ className, children }: { className?: string; children: ReactNode }) {
  const line = useRef<HTMLParagraphElement>(null);
  const said = useRef("");
  useEffect(() => {
    const text = line.current!.innerText.trim();
    if (text && text !== said.current) speak(text);
    said.current = text;
  });
  return (
    <p ref={line} role="status" className={className}>
      {children}
    </p>
  );
}
