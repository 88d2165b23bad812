import { useEffect, useRef, useState } from "react";
import { report } from "./Toast";

/** State for a text that is saved shortly after the last change, and when the component or the window is closed. */
export function useAutosavedText(stored: string, save: (text: string) => Promise<unknown>) {
  const [text, write] = useState(stored);
  const latest = useRef({ text, saved: stored, save });
  Object.assign(latest.current, { text, save });
  const saveChanges = () => {
    const { text, saved, save } = latest.current;
    if (text === saved) return;
    latest.current.saved = text;
    save(text).catch((failure) => {
      latest.current.saved = saved; // retried at the next change or on leaving
      report(failure);
    });
  };
  useEffect(() => {
    const timer = setTimeout(saveChanges, 800);
    return () => clearTimeout(timer);
  }, [text]);
  useEffect(() => {
    window.addEventListener("beforeunload", saveChanges);
    return () => {
      window.removeEventListener("beforeunload", saveChanges);
      saveChanges();
    };
  }, []);
  return [text, write] as const;
}
