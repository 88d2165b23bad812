import { type ReactNode, useEffect, useRef } from "react";
import { speak } from "../bridge/call";

/** Text that appears or changes by itself, such as the number of search results. Screen readers announce it. */
export function Status({ className, children }: { className?: string; children: ReactNode }) {
  const line = useRef<HTMLParagraphElement>(null);
  const said = useRef("");
  useEffect(() => {
    const text = line.current!.textContent;
    if (text === said.current) return; // `innerText` would cause a layout at every key pressed in a field
    said.current = text;
    if (text.trim()) speak(line.current!.innerText.trim(), line.current!);
  });
  return (
    <p ref={line} role="status" className={className}>
      {children}
    </p>
  );
}
