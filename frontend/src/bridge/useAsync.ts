import { useCallback, useEffect, useRef, useState } from "react";

export interface AsyncValue<Value> {
  value?: Value;
  problem?: unknown;
  /** Loads the value again. The old one stays until the new one arrives. */
  reload: () => Promise<void>;
  /** Sets a value that another call has returned. */
  set: (value: Value) => void;
}

/** Loads data that a view needs, and loads it again when one of the dependencies changes. */
export function useAsync<Value>(load: () => Promise<Value>, dependencies: readonly unknown[]): AsyncValue<Value> {
  const [state, setState] = useState<{ value?: Value; problem?: unknown }>({});
  const requestCount = useRef(0);
  const latestLoad = useRef(load);
  latestLoad.current = load;
  const reload = useCallback(async () => {
    const request = ++requestCount.current;
    try {
      const value = await latestLoad.current();
      if (request === requestCount.current) setState({ value });
    } catch (problem) {
      if (request === requestCount.current) setState(({ value }) => ({ value, problem }));
    }
  }, []);
  useEffect(() => {
    void reload();
    return () => void requestCount.current++;
  }, dependencies);
  const set = useCallback((value: Value) => {
    requestCount.current++;
    setState({ value });
  }, []);
  return { ...state, reload, set };
}
