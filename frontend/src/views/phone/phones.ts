import { call } from "../../bridge/call";
import { currentLanguage, formatAgo, formatDate, t } from "../../texts";

export interface Phone {
  id: string;
  /** As the phone reports it, such as "iPhone · ikona · server Tavrel". */
  name: string | null;
  createdAt: number | null;
  lastSeen: number | null;
}

/** Tavrel's own connection, or Tailscale, which the user has set up on both devices. */
export type PhoneConnection = "relay" | "tailscale";

export interface Access {
  enabled: boolean;
  port: number;
  /** Why phones can't connect although they are allowed to. */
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
  /** The phone's browser gets an HTTPS page. Otherwise, it can't use the microphone. */
  secure: boolean;
  /** Whether the user's Tailscale provides HTTPS certificates. */
  certificates?: boolean;
}

const phoneAction = <Answer>(action: string, payload: object = {}) =>
  call("mobile_action", { action, payload }) as Promise<Answer>;

export const loadAccess = () => phoneAction<Access>("status");
export const setAccess = (on: boolean, port?: number) => phoneAction("enable", { on, port });
export const revokePhone = (id: string) => phoneAction("revoke", { id });
export const reconnectRelay = () => phoneAction("relay", { on: true });

export const defaultConnection = ({ relay }: Access): PhoneConnection => (relay?.available ? "relay" : "tailscale");

/** Creates a pairing code. Turns on everything that it needs. */
export async function makeCode(access: Access, connection: PhoneConnection): Promise<PairingCode> {
  const isListening = access.enabled && !access.problem;
  if (connection === "relay" && !(isListening && access.relay?.enabled)) await phoneAction("relay", { on: true });
  else if (!isListening) await setAccess(true);
  return phoneAction("pairCode", { via: connection, lang: currentLanguage() });
}

/** Revokes all phones and resets Tavrel's own connection. Every phone has to be connected again. */
export async function resetKeys({ devices, relay }: Access): Promise<void> {
  for (const { id } of devices) await revokePhone(id);
  if (relay?.enabled) await phoneAction("relayReset");
}

const kinds = ["iPhone", "iPad", "Android"];

export function kindOf({ name }: Phone): string {
  const kind = name?.split(" · ")[0] ?? "";
  return kinds.includes(kind) ? kind : t("Phone", "Telefon");
}

/** Returns when the phone was last seen, by which browser, and since when, to tell two of a kind apart. */
export function factsOf({ name, createdAt, lastSeen }: Phone): string {
  const [, browser, connection] = name?.split(" · ") ?? [];
  const by = browser === "ikona" ? t("Icon on the home screen", "Ikona na ploše") : browser;
  const since = createdAt && formatDate(new Date(createdAt * 1000), { day: "numeric", month: "long" });
  return [
    lastSeen && t("Last seen {0}", "Naposledy {0}", formatAgo(lastSeen)),
    [by, connection === "Tailscale" && connection].filter(Boolean).join(", "),
    since && t("since {0}", "od {0}", since),
  ]
    .filter(Boolean)
    .join(" · ");
}
