import { type ReactNode, useEffect, useRef } from "react";
import { announceInWindow } from "../bridge/call";

/** Text that appears or changes by itself, such as the number of search results. Screen readers announce it. */
export function Status({ className, children }: { className?: string; children: ReactNode }) {
  const line = useRef<HTMLParagraphElement>(null);
  const announced = useRef("");
  useEffect(() => {
    const text = line.current!.textContent;
    if (text === announced.current) return; // `innerText` would cause a layout at every key pressed in a field
    announced.current = text;
    if (text.trim()) announceInWindow(line.current!.innerText.trim(), line.current!);
  });
  return (
    <p ref={line} role="status" className={className}>
      {children}
    </p>
  );
}
