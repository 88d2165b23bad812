import { useCallback, useEffect, useLayoutEffect, useState } from "react";
import { call } from "../../bridge/call";
import { listen } from "../../bridge/events";
import { createStore, useStore } from "../../bridge/store";

/** The browser that an agent shares with the user. Its page arrives as pictures, and input on them is sent back. */

declare module "../../bridge/events" {
  interface Events {
    /** An agent starts to use its browser. */
    "quarn:browser-pane": { agentId: string | null };
    "quarn:browser-tabs": { agentId: string };
    "quarn:browser-download": { agentId: string; path: string | null; success: boolean };
    "tavrel:browser-picture": { agentId: string; number: number };
    "tavrel:browser-page": { agentId: string; told: { copied?: string; cursor?: string } };
  }
}

export interface Tab {
  id: string;
  url: string;
  site: string;
  active: boolean;
}

export interface Question {
  id: number;
  kind: "alert" | "confirm" | "prompt" | "beforeunload" | "signin" | "files" | "crash";
  message?: string;
  text?: string;
  site?: string;
}

export interface Tabs {
  tabs: Tab[];
  /** The browser has been used before. */
  known: boolean;
  ways?: { back: boolean; forward: boolean };
  question?: Question | null;
}

export const pane = <Answer = unknown>(action: string, agentId: string, more: object = {}) =>
  call("browser_pane", {
    action,
    payload: { agentId, scale: window.devicePixelRatio, ...more },
  }) as Promise<Answer>;

/** Returns the tabs of an agent's browser, updated on every change. Undefined without an agent. */
export function useTabs(agentId: string | undefined) {
  const [state, setState] = useState<Tabs>();
  const reload = useCallback(async () => {
    if (agentId) setState(await pane<Tabs>("tabs", agentId).catch(() => undefined));
  }, [agentId]);
  useEffect(() => {
    void reload();
    return listen("quarn:browser-tabs", (event) => event.agentId === agentId && void reload());
  }, [agentId, reload]);
  return state;
}

/** Ids of the agents whose browser is open beside their chat. */
const open = createStore<readonly string[]>([]);

export const useIsOpen = (agentId: string | undefined) => useStore(open, (all) => !!agentId && all.includes(agentId));

export const setOpen = (agentId: string, isOpen: boolean) =>
  open.set((all) => [...all.filter((id) => id !== agentId), ...(isOpen ? [agentId] : [])]);

/** Whether one of these browsers is visible now. */
const beside = createStore(false);

export const useBeside = () => useStore(beside);

export function useStandsBeside(stands: boolean) {
  useLayoutEffect(() => {
    beside.set(stands);
    return () => beside.set(false);
  }, [stands]);
}

/** Local and private addresses. They are opened without TLS, since development servers have no certificate. */
const own = /^(localhost|\[::1\]|127\.\d+\.\d+\.\d+|10\.\d+\.\d+\.\d+|192\.168\.\d+\.\d+)(:\d+)?(?=[/?#]|$)/i;

export const addressOf = (typed: string) => (own.test(typed.trim()) ? `http://${typed.trim()}` : typed);

export const shownAddress = (url: string) => (url === "about:blank" ? "" : url.replace(/^https?:\/\/|\/$/g, ""));
