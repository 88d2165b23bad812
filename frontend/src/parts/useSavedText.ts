import { useEffect, useRef, useState } from "react";
import { report } from "./Toast";

/** A text that is saved a moment after its last letter, and when its place or the window is left. */
export function useSavedText(stored: string, save: (text: string) => Promise<unknown>) {
  const [text, write] = useState(stored);
  const latest = useRef({ text, saved: stored, save });
  Object.assign(latest.current, { text, save });
  const keep = () => {
    const { text, saved, save } = latest.current;
    if (text === saved) return;
    latest.current.saved = text;
    save(text).catch((failure) => {
      latest.current.saved = saved; // the next letter or leaving tries again
      report(failure);
    });
  };
  useEffect(() => {
    const timer = setTimeout(keep, 800);
    return () => clearTimeout(timer);
  }, [text]);
  useEffect(() => {
    window.addEventListener("beforeunload", keep);
    return () => {
      window.removeEventListener("beforeunload", keep);
      keep();
    };
  }, []);
  return [text, write] as const;
}
