import { useCallback, useEffect, useRef, useState } from "react";

export interface Answer<Value> {
  value?: Value;
  problem?: unknown;
  /** Asks again. The old value stays until the new answer arrives. */
  reload: () => Promise<void>;
  /** Sets a value that another call has returned. */
  set: (value: Value) => void;
}

/** Loads data that a view needs, and loads it again when one of `on` changes. */
export function useAnswer<Value>(ask: () => Promise<Value>, on: readonly unknown[]): Answer<Value> {
  const [state, setState] = useState<{ value?: Value; problem?: unknown }>({});
  const latest = useRef(0);
  const current = useRef(ask);
  current.current = ask;
  const reload = useCallback(async () => {
    const turn = ++latest.current;
    try {
      const value = await current.current();
      if (turn === latest.current) setState({ value });
    } catch (problem) {
      if (turn === latest.current) setState(({ value }) => ({ value, problem }));
    }
  }, []);
  useEffect(() => {
    void reload();
    return () => void latest.current++;
  }, on);
  const set = useCallback((value: Value) => {
    latest.current++;
    setState({ value });
  }, []);
  return { ...state, reload, set };
}
