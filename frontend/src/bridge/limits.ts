import { useEffect } from "react";
import { call } from "./call";
import { type Gauge, type Limit, gaugesOf } from "./gauges";
import { methodOf } from "./methods";
import type { Account, Setting } from "./records";
import { refreshWorkspace, useWorkspace } from "./workspace";

declare module "./commands" {
  interface Results {
    refresh_account_metadata: Observation;
  }
}

/** What an account's program or service told about it last. */
interface Observation extends Setting {
  status?: "reported" | "unavailable";
  authStatus?: "expired" | "reported" | "unknown";
  error?: string;
  /** What could tell more is being downloaded, or didn't come; `error` has the words for it. */
  program?: "coming" | "missing";
  plan?: string | null;
  limits?: Limit[] | null;
  limitsObservedAt?: number | null;
  observedAt?: number;
  lastAttemptAt?: number;
  balance?: string | null;
  /** When the sign-in comes to its end. */
  loginExpiresAt?: number | null;
}

const connection = ["method", "profile", "executable"] as const;

/** What was told of an account before it was set up otherwise says nothing any more. */
function rowOf<Row extends Setting>(settings: Setting[], kind: string, account: Account): Row | undefined {
  const row = settings.find(({ id }) => id === `${kind}:${account.id}`);
  const then = row?.configuration as Record<string, unknown> | undefined;
  const now = account as unknown as Record<string, unknown>;
  return then && connection.every((name) => (then[name] ?? null) === (now[name] ?? null)) ? (row as Row) : undefined;
}

export const useObservation = (account: Account) =>
  useWorkspace(({ settings }) => rowOf<Observation>(settings, "account-observation", account));

/** What a run told. */
interface Told extends Setting {
  at?: number;
  status?: string | null;
  resetsAt?: number | null;
  limits?: Limit[] | null;
}

/** The newer one holds of what a check found and what a run told, as in the back end's `read_limits()`. */
function limitsOf(account: Account, settings: Setting[]) {
  const observed = rowOf<Observation>(settings, "account-observation", account);
  const told = rowOf<Told>(settings, "account-limit", account);
  const latest = (told?.at ?? 0) > (observed?.limitsObservedAt ?? 0) ? told : undefined;
  return { told: latest, limits: latest?.limits ?? observed?.limits ?? [] };
}

/** When an account takes work again that has reached its limit, if its program or service told that. */
export function renewsAt(account: Account, settings: Setting[], now = Date.now() / 1000): number | undefined {
  const { told, limits } = limitsOf(account, settings);
  if (told?.status === "rejected" && (told.resetsAt ?? 0) > now) return told.resetsAt!;
  const waits = limits.map(({ primary, secondary }) =>
    Math.max(...[primary, secondary].map((one) => ((one?.usedPercent ?? 0) >= 100 ? (one?.resetsAt ?? 0) : 0))),
  );
  const first = Math.min(...waits);
  return first > now && first < Infinity ? first : undefined;
}

export function useGauges(account: Account): Gauge[] {
  const limits = useWorkspace(({ settings }) => limitsOf(account, settings).limits);
  return gaugesOf(limits, Date.now() / 1000);
}

/** The services that tell what is left of the money. */
const withBalance = ["deepseek", "moonshot", "openrouter"];

export const tellsMore = (account: Account) =>
  Boolean(methodOf(account).reports) || (methodOf(account).service && withBalance.includes(account.provider));

/** Asks the account's program or service anew. That it told nothing stands in the answer and is no failure. */
export async function refreshAccount(id: string, force?: boolean): Promise<Observation> {
  const observation = await call("refresh_account_metadata", { id, force });
  await refreshWorkspace();
  return observation;
}

/** Brings figures that are shown up to date when they are older than ten minutes, or no longer hold. */
export function useFreshFigures(account: Account | undefined, wanted = true) {
  const id = account?.status === "connected" && wanted && tellsMore(account) ? account.id : undefined;
  const known = useWorkspace(({ settings }) => settings.find((row) => row.id === `account-observation:${id}`));
  const askedAt = (known as Observation | undefined)?.lastAttemptAt;
  useEffect(() => {
    const isOld = Date.now() / 1000 - (askedAt ?? 0) > 600;
    // A person who wants to know why nothing came presses "Check the connection".
    if (id && isOld) refreshAccount(id).catch(() => undefined);
  }, [id, !askedAt]);
}
