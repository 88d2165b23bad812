import { type RefObject, useCallback, useEffect, useState } from "react";
import { call } from "../../bridge/call";
import { createQueue } from "../../bridge/queue";
import { browserAction } from "./browser";

export type BrowserSession =
  | { phase: "opening" | "open" }
  /** No browser that the agent could use is installed. */
  | { phase: "missing" }
  | { phase: "failed"; problem: unknown };

const installCheckInterval = 2000;

const isInstalled = async (agentId: string) => {
  const status = await call("browser_action", { action: "status", payload: { agentId } });
  return (status as { chrome: boolean }).chrome;
};

/** Runs calls one after the other, since the previous chat and the next one can have the same agent. */
const enqueue = createQueue();

/** Opens an agent's browser in the size of the frame, for as long as the frame is visible. */
export function useBrowserSession(agentId: string, frame: RefObject<HTMLElement | null>) {
  const [state, setState] = useState<BrowserSession>({ phase: "opening" });
  const size = useCallback(
    () => ({ w: frame.current?.clientWidth ?? 0, h: frame.current?.clientHeight ?? 0 }),
    [frame],
  );

  const show = useCallback(async () => {
    try {
      await enqueue(() => browserAction("show", agentId, size()));
      setState({ phase: "open" });
    } catch (problem) {
      const installed = await isInstalled(agentId).catch(() => true);
      setState(installed ? { phase: "failed", problem } : { phase: "missing" });
    }
  }, [agentId, size]);

  const retry = useCallback(() => {
    setState({ phase: "opening" });
    return show();
  }, [show]);

  useEffect(() => {
    const hide = () => enqueue(() => browserAction("hide", agentId)).catch(() => undefined);
    const syncVisibility = () => void (document.hidden ? hide() : show());
    syncVisibility();
    document.addEventListener("visibilitychange", syncVisibility);
    return () => {
      document.removeEventListener("visibilitychange", syncVisibility);
      void hide();
    };
  }, [agentId, show]);

  const { phase } = state;
  useEffect(() => {
    if (phase !== "missing") return;
    const timer = setInterval(
      async () => (await isInstalled(agentId).catch(() => false)) && void retry(),
      installCheckInterval,
    );
    return () => clearInterval(timer);
  }, [phase, agentId, retry]);

  useEffect(() => {
    if (phase !== "open") return;
    let changed = false;
    let busy = false;
    const syncSize = async () => {
      changed = true;
      if (busy) return;
      busy = true;
      while (changed) {
        changed = false;
        await browserAction("bounds", agentId, size()).catch(() => undefined);
      }
      busy = false;
    };
    const observer = new ResizeObserver(() => void syncSize());
    observer.observe(frame.current!);
    return () => observer.disconnect();
  }, [phase, agentId, frame, size]);

  return { ...state, retry };
}
