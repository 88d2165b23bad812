import { useRef, useSyncExternalStore } from "react";

/** A value that components subscribe to. Each of them renders again only when the part that it selects has changed. */
export interface Store<Value> {
  get(): Value;
  set(next: Value | ((current: Value) => Value)): void;
  subscribe(listener: () => void): () => void;
}

export function createStore<Value>(initial: Value): Store<Value> {
  let value = initial;
  const listeners = new Set<() => void>();
  return {
    get: () => value,
    set(next) {
      const updated = typeof next === "function" ? (next as (current: Value) => Value)(value) : next;
      if (Object.is(updated, value)) return;
      value = updated;
      for (const listener of [...listeners]) listener();
    },
    subscribe(listener) {
      listeners.add(listener);
      return () => listeners.delete(listener);
    },
  };
}

/**
 * Returns a function that loads a store's value from the back end. The old value stays if that fails. Of several
 * simultaneous requests, only the latest one counts, in whatever order they end.
 */
export function createLoader<State extends { problem?: unknown }>(store: Store<State>, load: () => Promise<State>) {
  let requestCount = 0;
  return async (): Promise<void> => {
    const request = ++requestCount;
    const next = await load().catch((problem: unknown) => ({ ...store.get(), problem }));
    if (request === requestCount) store.set(next);
  };
}

/** Whether two values are identical, or are arrays or objects with identical members. */
function isShallowEqual(left: unknown, right: unknown): boolean {
  if (Object.is(left, right)) return true;
  if (typeof left !== "object" || typeof right !== "object" || left === null || right === null) return false;
  if (Array.isArray(left) !== Array.isArray(right)) return false;
  const leftKeys = Object.keys(left);
  if (leftKeys.length !== Object.keys(right).length) return false;
  return leftKeys.every((key) =>
    Object.is((left as Record<string, unknown>)[key], (right as Record<string, unknown>)[key]),
  );
}

export function useStore<Value>(store: Store<Value>): Value;
export function useStore<Value, Part>(store: Store<Value>, select: (value: Value) => Part): Part;
export function useStore<Value, Part>(store: Store<Value>, select?: (value: Value) => Part) {
  const last = useRef<{ part: unknown }>(undefined);
  return useSyncExternalStore(store.subscribe, () => {
    const part = select ? select(store.get()) : store.get();
    if (!last.current || !isShallowEqual(last.current.part, part)) last.current = { part };
    return last.current.part;
  });
}
