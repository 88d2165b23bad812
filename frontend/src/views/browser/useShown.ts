import { type RefObject, useCallback, useEffect, useState } from "react";
import { call } from "../../bridge/call";
import { pane } from "./browser";

export type Shown =
  | { phase: "opening" | "open" }
  /** No browser is installed that the agent could use. */
  | { phase: "missing" }
  | { phase: "failed"; problem: unknown };

const betweenLooks = 2000;

const isInstalled = async (agentId: string) => {
  const status = await call("browser_action", { action: "status", payload: { agentId } });
  return (status as { chrome: boolean }).chrome;
};

/** Holds an agent's browser before the person, as large as the frame, for as long as the frame can be seen. */
export function useShown(agentId: string, frame: RefObject<HTMLElement | null>) {
  const [state, setState] = useState<Shown>({ phase: "opening" });
  const size = useCallback(
    () => ({ w: frame.current?.clientWidth ?? 0, h: frame.current?.clientHeight ?? 0 }),
    [frame],
  );

  const show = useCallback(async () => {
    try {
      await pane("show", agentId, size());
      setState({ phase: "open" });
    } catch (problem) {
      const installed = await isInstalled(agentId).catch(() => true);
      setState(installed ? { phase: "failed", problem } : { phase: "missing" });
    }
  }, [agentId, size]);

  const again = useCallback(() => {
    setState({ phase: "opening" });
    return show();
  }, [show]);

  useEffect(() => {
    let here = true;
    const hide = () => pane("hide", agentId).catch(() => undefined);
    // It may have been left before it was open.
    const look = () => (document.hidden ? hide() : show().then(() => (here && !document.hidden ? undefined : hide())));
    void look();
    document.addEventListener("visibilitychange", look);
    return () => {
      here = false;
      document.removeEventListener("visibilitychange", look);
      void hide();
    };
  }, [agentId, show]);

  const { phase } = state;
  useEffect(() => {
    if (phase !== "missing") return;
    const timer = setInterval(
      async () => (await isInstalled(agentId).catch(() => false)) && void again(),
      betweenLooks,
    );
    return () => clearInterval(timer);
  }, [phase, agentId, again]);

  useEffect(() => {
    if (phase !== "open") return;
    let drawn = 0;
    const fit = () => {
      cancelAnimationFrame(drawn);
      drawn = requestAnimationFrame(() => void pane("bounds", agentId, size()).catch(() => undefined));
    };
    const observer = new ResizeObserver(fit);
    observer.observe(frame.current!);
    return () => (cancelAnimationFrame(drawn), observer.disconnect());
  }, [phase, agentId, frame, size]);

  return { ...state, again };
}
