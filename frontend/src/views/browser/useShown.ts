import { type RefObject, useCallback, useEffect, useState } from "react";
import { call } from "../../bridge/call";
import { makeQueue } from "../../bridge/turns";
import { pane } from "./browser";

export type Shown =
  | { phase: "opening" | "open" }
  /** No browser that the agent could use is installed. */
  | { phase: "missing" }
  | { phase: "failed"; problem: unknown };

const betweenLooks = 2000;

const isInstalled = async (agentId: string) => {
  const status = await call("browser_action", { action: "status", payload: { agentId } });
  return (status as { chrome: boolean }).chrome;
};

/** Runs calls one after the other, since the previous chat and the next one can have the same agent. */
const inTurn = makeQueue();

/** Opens an agent's browser in the size of the frame, for as long as the frame is visible. */
export function useShown(agentId: string, frame: RefObject<HTMLElement | null>) {
  const [state, setState] = useState<Shown>({ phase: "opening" });
  const size = useCallback(
    () => ({ w: frame.current?.clientWidth ?? 0, h: frame.current?.clientHeight ?? 0 }),
    [frame],
  );

  const show = useCallback(async () => {
    try {
      await inTurn(() => pane("show", agentId, size()));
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
    const hide = () => inTurn(() => pane("hide", agentId)).catch(() => undefined);
    const look = () => void (document.hidden ? hide() : show());
    look();
    document.addEventListener("visibilitychange", look);
    return () => {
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
    let changed = false;
    let busy = false;
    const fit = async () => {
      changed = true;
      if (busy) return;
      busy = true;
      while (changed) {
        changed = false;
        await pane("bounds", agentId, size()).catch(() => undefined);
      }
      busy = false;
    };
    const observer = new ResizeObserver(() => void fit());
    observer.observe(frame.current!);
    return () => observer.disconnect();
  }, [phase, agentId, frame, size]);

  return { ...state, again };
}
