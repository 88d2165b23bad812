import temml from "temml";
import { useLayoutEffect, useRef } from "react";

interface Props {
  tex: string;
  display: boolean;
}

/** Renders TeX as MathML, which the web view draws and reads aloud. */
export default function Formula({ tex, display }: Props) {
  const container = useRef<HTMLSpanElement>(null);
  useLayoutEffect(
    () => temml.render(tex, container.current!, { displayMode: display, annotate: true, throwOnError: false }),
    [tex, display],
  );
  return <span ref={container} />;
}
