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

/** The last report of an account's program or service about it. */
interface Observation extends Setting {
  status?: "reported" | "unavailable";
  authStatus?: "expired" | "reported" | "unknown";
  error?: string;
  /** Download of the program that could report more: under way or failed. `error` has a message about it. */
  program?: "coming" | "missing";
  plan?: string | null;
  limits?: Limit[] | null;
  limitsObservedAt?: number | null;
  observedAt?: number;
  lastAttemptAt?: number;
  balance?: string | null;
  /** When the sign-in expires. */
  loginExpiresAt?: number | null;
}

const connectionSettings = ["method", "profile", "executable"] as const;

/** Returns the account's row of this kind, undefined if the connection settings have changed since it was written. */
function rowOf<Row extends Setting>(settings: Setting[], kind: string, account: Account): Row | undefined {
  const row = settings.find(({ id }) => id === `${kind}:${account.id}`);
  const then = row?.configuration as Record<string, unknown> | undefined;
  const now = account as unknown as Record<string, unknown>;
  return then && connectionSettings.every((name) => (then[name] ?? null) === (now[name] ?? null))
    ? (row as Row)
    : undefined;
}

export const useObservation = (account: Account) =>
  useWorkspace(({ settings }) => rowOf<Observation>(settings, "account-observation", account));

/** Limits reported by a run. */
interface ReportedLimits extends Setting {
  at?: number;
  status?: string | null;
  resetsAt?: number | null;
  limits?: Limit[] | null;
}

/**
 * Returns the newer limits of those found by a check and those reported by a run, like the back end's `read_limits()`.
 */
function limitsOf(account: Account, settings: Setting[]) {
  const observed = rowOf<Observation>(settings, "account-observation", account);
  const reported = rowOf<ReportedLimits>(settings, "account-limit", account);
  const latest = (reported?.at ?? 0) > (observed?.limitsObservedAt ?? 0) ? reported : undefined;
  return { reported: latest, limits: latest?.limits ?? observed?.limits ?? [] };
}

/** Returns when an exhausted account accepts work again. Undefined if it is not exhausted or the time is unknown. */
export function limitResetsAt(account: Account, settings: Setting[], now = Date.now() / 1000): number | undefined {
  const { reported, limits } = limitsOf(account, settings);
  if (reported?.status === "rejected" && (reported.resetsAt ?? 0) > now) return reported.resetsAt!;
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

/** Services that report the remaining balance. */
const withBalance = ["deepseek", "moonshot", "openrouter"];

export const reportsUsage = (account: Account) =>
  Boolean(methodOf(account).reports) || (methodOf(account).service && withBalance.includes(account.provider));

/** Queries the account's program or service again. If that reports nothing, the result says so; it is no error. */
export async function refreshAccount(id: string, force?: boolean): Promise<Observation> {
  const observation = await call("refresh_account_metadata", { id, force });
  await refreshWorkspace();
  return observation;
}

/** Refreshes an account's figures if they are missing or older than ten minutes. */
export function useAccountRefresh(account: Account | undefined, enabled = true) {
  const id = account?.status === "connected" && enabled && reportsUsage(account) ? account.id : undefined;
  const known = useWorkspace(({ settings }) => settings.find((row) => row.id === `account-observation:${id}`));
  const askedAt = (known as Observation | undefined)?.lastAttemptAt;
  useEffect(() => {
    const isOld = Date.now() / 1000 - (askedAt ?? 0) > 600;
    // Ignored here: "Check the connection" tells the user why it failed.
    if (id && isOld) refreshAccount(id).catch(() => undefined);
  }, [id, !askedAt]);
}
