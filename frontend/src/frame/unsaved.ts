import { useState } from "react";

const kept = new Map<string, unknown>();

/**
 * A record on a form. What was changed and not saved is still there when the person comes back from another page; call
 * `forget` once it is saved or given up.
 */
export function useUnsaved<Value extends object>(place: string, saved: Value) {
  const [draft, setDraft] = useState<Value>(() => (kept.get(place) as Value | undefined) ?? saved);
  const change = (changes: Partial<Value>) =>
    setDraft((current) => {
      const next = { ...current, ...changes };
      kept.set(place, next);
      return next;
    });
  return { draft, change, forget: () => void kept.delete(place) };
}
