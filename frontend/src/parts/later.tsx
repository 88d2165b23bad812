import { type ComponentType, lazy, useState } from "react";

/**
 * Like React's `lazy`, but renders code that is already loaded immediately. `lazy` would show the fallback for a third
 * of a second even then. `fetch` loads the code in advance.
 */
export function later<Props extends object>(load: () => Promise<{ default: ComponentType<Props> }>) {
  let ready: ComponentType<Props> | undefined;
  const fetch = async () => {
    const module = await load();
    ready = module.default;
    return module;
  };
  const Waiting = lazy(fetch) as unknown as ComponentType<Props>;
  function Later(props: Props) {
    const [Now] = useState(() => ready ?? Waiting);
    return <Now {...props} />;
  }
  return Object.assign(Later, { fetch });
}
