import { type ComponentType, lazy, useState } from "react";

/**
 * Like React's `lazy`, but renders code that is already loaded immediately. `lazy` would show the fallback for a third
 * of a second even then. `preload` loads the code in advance.
 */
export function lazyWithPreload<Props extends object>(load: () => Promise<{ default: ComponentType<Props> }>) {
  let loaded: ComponentType<Props> | undefined;
  const preload = async () => {
    const module = await load();
    loaded = module.default;
    return module;
  };
  const LazyView = lazy(preload) as unknown as ComponentType<Props>;
  function Preloadable(props: Props) {
    const [View] = useState(() => loaded ?? LazyView);
    return <View {...props} />;
  }
  return Object.assign(Preloadable, { preload });
}
