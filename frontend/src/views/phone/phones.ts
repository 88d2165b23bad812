import { call } from "../../bridge/call";
import { currentLanguage, formatAgo, formatDate, t } from "../../texts";

export interface Phone {
  id: string;
  /** "iPhone · ikona · server Tavrel", as the phone calls itself. */
  name: string | null;
  createdAt: number | null;
  lastSeen: number | null;
}

/** By Tavrel's own connection, or through Tailscale, which the person has set up on both. */
export type Way = "relay" | "tailscale";

export interface Access {
  enabled: boolean;
  port: number;
  /** Why nobody gets in, though phones are let in. */
  problem?: string | null;
  tailscale: string | null;
  devices: Phone[];
  relay?: { available: boolean; enabled: boolean; status: { connected: boolean; error: string } };
}

export interface PairingCode {
  code: string;
  expiresIn: number;
  /** An SVG document. */
  qr: string;
  /** The phone's browser sees an encrypted page; else it has no microphone. */
  secure: boolean;
  /** Whether the person's Tailscale offers encrypted pages. */
  certificates?: boolean;
}

const act = <Answer>(action: string, payload: object = {}) =>
  call("mobile_action", { action, payload }) as Promise<Answer>;

export const loadAccess = () => act<Access>("status");
export const letIn = (on: boolean, port?: number) => act("enable", { on, port });
export const shutOut = (id: string) => act("revoke", { id });
export const connectAgain = () => act("relay", { on: true });

export const usualWay = ({ relay }: Access): Way => (relay?.available ? "relay" : "tailscale");

/** Switches on all that the code needs. */
export async function makeCode(access: Access, via: Way): Promise<PairingCode> {
  const isOpen = access.enabled && !access.problem;
  if (via === "relay" && !(isOpen && access.relay?.enabled)) await act("relay", { on: true });
  else if (!isOpen) await letIn(true);
  return act("pairCode", { via, lang: currentLanguage() });
}

/** Every phone is a stranger afterwards. */
export async function forgetAll({ devices, relay }: Access): Promise<void> {
  for (const { id } of devices) await shutOut(id);
  if (relay?.enabled) await act("relayReset");
}

const kinds = ["iPhone", "iPad", "Android"];

export function kindOf({ name }: Phone): string {
  const kind = name?.split(" · ")[0] ?? "";
  return kinds.includes(kind) ? kind : t("Phone", "Telefon");
}

/** When it was last here, by what, and since when, so that two of a kind can be told apart. */
export function factsOf({ name, createdAt, lastSeen }: Phone): string {
  const [, browser, way] = name?.split(" · ") ?? [];
  const by = browser === "ikona" ? t("Icon on the home screen", "Ikona na ploše") : browser;
  const since = createdAt && formatDate(new Date(createdAt * 1000), { day: "numeric", month: "long" });
  return [
    lastSeen && t("Last seen {0}", "Naposledy {0}", formatAgo(lastSeen)),
    [by, way === "Tailscale" && way].filter(Boolean).join(", "),
    since && t("since {0}", "od {0}", since),
  ]
    .filter(Boolean)
    .join(" · ");
}
