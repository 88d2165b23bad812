import { type ReactNode, useEffect, useRef } from "react";
import { speak } from "../bridge/call";

/** A line that comes or changes by itself, such as how much a search has found: it is read out then. */
export function Status({ className, children }: { className?: string; children: ReactNode }) {
  const line = useRef<HTMLParagraphElement>(null);
  const said = useRef("");
  useEffect(() => {
    const text = line.current!.textContent;
    if (text === said.current) return; // `innerText` would lay out the page at each key beside a field
    said.current = text;
    if (text.trim()) speak(line.current!.innerText.trim(), line.current!);
  });
  return (
    <p ref={line} role="status" className={className}>
      {children}
    </p>
  );
}
