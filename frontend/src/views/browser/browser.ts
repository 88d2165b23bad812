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

export const browserAction = <Answer = unknown>(action: string, agentId: string, more: object = {}) =>
  call("browser_pane", {
    action,
    payload: { agentId, scale: window.devicePixelRatio, ...more },
  }) as Promise<Answer>;

/** Returns the tabs of an agent's browser, updated on every change. Undefined without an agent. */
export function useTabs(agentId: string | undefined) {
  const [state, setState] = useState<Tabs>();
  const reload = useCallback(async () => {
    if (agentId) setState(await browserAction<Tabs>("tabs", agentId).catch(() => undefined));
  }, [agentId]);
  useEffect(() => {
    void reload();
    return listen("quarn:browser-tabs", (event) => event.agentId === agentId && void reload());
  }, [agentId, reload]);
  return state;
}

/** Ids of the agents whose browser is open beside their chat. */
const openBrowsers = createStore<readonly string[]>([]);

export const useIsBrowserOpen = (agentId: string | undefined) =>
  useStore(openBrowsers, (all) => !!agentId && all.includes(agentId));

export const setBrowserOpen = (agentId: string, isOpen: boolean) =>
  openBrowsers.set((all) => [...all.filter((id) => id !== agentId), ...(isOpen ? [agentId] : [])]);

/** Whether one of these browsers is visible now. */
const isBrowserShown = createStore(false);

export const useIsBrowserShown = () => useStore(isBrowserShown);

export function useReportBrowserShown(isShown: boolean) {
  useLayoutEffect(() => {
    isBrowserShown.set(isShown);
    return () => isBrowserShown.set(false);
  }, [isShown]);
}

/** Local and private addresses. They are opened without TLS, since development servers have no certificate. */
const localAddress = /^(localhost|\[::1\]|127\.\d+\.\d+\.\d+|10\.\d+\.\d+\.\d+|192\.168\.\d+\.\d+)(:\d+)?(?=[/?#]|$)/i;

export const toUrl = (typed: string) => (localAddress.test(typed.trim()) ? `http://${typed.trim()}` : typed);

export const displayUrl = (url: string) => (url === "about:blank" ? "" : url.replace(/^https?:\/\/|\/$/g, ""));
