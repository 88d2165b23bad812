import { useState } from "react";

const kept = new Map<string, unknown>();

/**
 * A record on a form. What was changed and not saved is still there when the person comes back from another page; call
 * `forget` once it is saved or given up. Only the changes are kept: what an agent or another page saves meanwhile stays.
 */
export function useUnsaved<Value extends object>(place: string, saved: Value) {
  const [changes, setChanges] = useState(() => (kept.get(place) ?? {}) as Partial<Value>);
  const change = (more: Partial<Value>) =>
    setChanges((current) => {
      const next = { ...current, ...more };
      kept.set(place, next);
      return next;
    });
  return { draft: { ...saved, ...changes }, change, forget: () => void kept.delete(place) };
}
