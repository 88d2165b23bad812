import { type ComponentType, lazy, useState } from "react";

/**
 * A component whose code comes when it is first needed, or earlier by `fetch`. Code that is there is drawn at once:
 * React's own `lazy` would show the fallback for a third of a second even then.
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
