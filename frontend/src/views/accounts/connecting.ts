import { call } from "../../bridge/call";
import { refreshAccount, tellsMore } from "../../bridge/limits";
import { type MethodName, methodOf } from "../../bridge/methods";
import type { Account } from "../../bridge/records";
import { refreshWorkspace, saveRecord, workspace, workspaceCall } from "../../bridge/workspace";
import { t } from "../../texts";

declare module "../../bridge/workspace" {
  interface WorkspaceActions {
    detectCli: { payload: { method: string }; result: string | null };
  }
}

declare module "../../bridge/commands" {
  interface Results {
    check_account: Account;
    login_account: null;
    login_action: SignIn;
    save_api_key: null;
    /** The name of the person's shell, where it didn't tell what their programs get in a terminal. */
    silent_shell: string | null;
  }
}

export interface SignIn {
  status: "starting" | "waiting" | "checking" | "done" | "failed" | "cancelled";
  method?: MethodName;
  url?: string | null;
  code?: string | null;
  error?: string | null;
  /** There when the page could not be opened. */
  browserError?: string;
}

/** An agent program of this computer that Tavrel can work with. */
export interface Program {
  method: MethodName;
  provider: string;
  name: string;
  detail: () => string;
  /** Where to get it. */
  page: string;
  /** Where people get the key that it takes. */
  keys?: string;
}

export const programs: Program[] = [
  {
    method: "claude-code",
    provider: "anthropic",
    name: "Claude",
    detail: () =>
      t("With your Claude subscription, through Claude Code", "S vaším předplatným Claude, přes Claude Code"),
    page: "https://claude.com/claude-code",
  },
  {
    method: "codex",
    provider: "openai",
    name: "ChatGPT",
    detail: () => t("With your ChatGPT subscription, through Codex", "S vaším předplatným ChatGPT, přes Codex"),
    page: "https://developers.openai.com/codex/cli",
  },
  {
    method: "gemini-cli",
    provider: "google",
    name: "Gemini",
    detail: () =>
      t(
        "With a key from Google AI Studio or a Google account, through Gemini CLI",
        "S klíčem z Google AI Studia nebo účtem Google, přes Gemini CLI",
      ),
    page: "https://github.com/google-gemini/gemini-cli",
    keys: "https://aistudio.google.com/apikey",
  },
  {
    method: "ollama",
    provider: "ollama",
    name: "Ollama",
    detail: () =>
      t(
        "Models that run on this computer. They only answer, and what you say can later reach other AIs as a memory.",
        "Modely, které běží na tomto počítači. Jen odpovídají, a co řeknete, se může později jako vzpomínka dostat k jiným AI.",
      ),
    page: "https://ollama.com/download",
  },
];

/** Services that take an API key, at addresses that the back end knows. */
const services: Record<string, string> = {
  "openai-api": "OpenAI",
  "anthropic-api": "Anthropic",
  gemini: "Google Gemini",
  openrouter: "OpenRouter",
  mistral: "Mistral",
  deepseek: "DeepSeek",
  xai: "xAI",
  groq: "Groq",
  perplexity: "Perplexity",
  moonshot: "Moonshot",
  zai: "Z.ai",
  qwen: "Qwen",
  together: "Together",
  fireworks: "Fireworks",
  deepinfra: "DeepInfra",
  cerebras: "Cerebras",
  "ollama-cloud": "Ollama Cloud",
  minimax: "MiniMax",
  vercel: "Vercel AI Gateway",
};

export const serviceNames = (): Record<string, string> => ({
  ...services,
  local: t("A service on this computer", "Služba na tomto počítači"),
  custom: t("A service at another address", "Služba na jiné adrese"),
});

/** Two accounts of one service are told apart by a number, until the person names them. */
export function freshName(name: string, id: string): string {
  const taken = workspace.get().accounts.filter((account) => account.id !== id);
  for (let number = 1; ; number++) {
    const next = number === 1 ? name : `${name} ${number}`;
    if (!taken.some(({ alias }) => alias === next)) return next;
  }
}

export async function check(id: string): Promise<Account> {
  const account = await call("check_account", { id });
  await refreshWorkspace();
  return account;
}

/** Only its figures tell that a sign-in has come to its end. What they don't tell in time, a check finds out. */
export async function isSignedOut(account: Account): Promise<boolean> {
  const patience = 30_000;
  const told = tellsMore(account)
    ? await Promise.race([
        refreshAccount(account.id, true).catch(() => undefined),
        new Promise<undefined>((go) => setTimeout(go, patience)),
      ])
    : undefined;
  return Boolean(methodOf(account).reports) && told?.authStatus === "expired";
}

/** It was made for chats that were brought in, and never answered. */
const isForImports = ({ id, lastSuccess }: Account) => id.startsWith("import-") && !lastSuccess;

/**
 * Makes an account for a program, or takes the one that an earlier try left, and checks it. Whoever wants another one
 * doesn't mean one whose sign-in has expired.
 */
export async function connectProgram({ method, provider, name }: Program, another: boolean): Promise<Account> {
  const known = workspace.get().accounts.filter((account) => account.method === method && !isForImports(account));
  // The program's own sign-in can belong to one account only; a further one gets a place of its own.
  const isTaken = known.some(({ profile }) => profile === "default");
  const unfinished =
    isTaken && known.find(({ status, lastSuccess }) => status !== "connected" && !(another && lastSuccess));
  if (unfinished) return check(unfinished.id);
  const profile = isTaken ? "isolated" : "default";
  const id = crypto.randomUUID();
  await saveRecord("accounts", { id, alias: freshName(name, id), method, provider, profile });
  return check(id);
}

function hostOf(address: string): string | undefined {
  try {
    return new URL(address.trim()).origin;
  } catch {
    return undefined;
  }
}

/** People leave out the beginning, as they do in a browser. */
export const wholeAddress = (typed: string, provider: string) =>
  typed.includes("://") ? typed.trim() : `${provider === "local" ? "http" : "https"}://${typed.trim()}`;

/** A service on this computer speaks plain http, whichever of the two the person has chosen in the list. */
export const serviceAt = (service: string, typed: string) =>
  service === "custom" && /^http:\/\/(localhost|127\.0\.0\.1|\[::1\])(:|\/|$)/i.test(typed.trim()) ? "local" : service;

/** Whether a key that was entered for one address may go to the other one. */
export const isSameHost = (left: string, right: string) => {
  const host = hostOf(left);
  return host !== undefined && host === hostOf(right);
};

/** Saves a key for an account that has just moved to another host, which must never get the earlier one. */
export async function replaceKey(id: string, key: string) {
  try {
    await call("save_api_key", { id, key });
  } catch (problem) {
    await call("save_api_key", { id, key: "" });
    throw problem;
  }
}

/** The words of a check that did not connect; nothing when it did. */
export const problemOf = ({ status, diagnostics }: Account): unknown =>
  status === "connected"
    ? undefined
    : (diagnostics ?? t("The service didn't accept the key.", "Služba klíč nepřijala."));

const unreachable = /ENOTFOUND|EAI_AGAIN|ENETUNREACH|ETIMEDOUT|getaddrinfo|fetch failed|resolve host|dns error/i;

/** Programs tell in their own words, if at all, that there is no internet. */
export const orOffline = (problem: unknown): unknown =>
  !navigator.onLine || unreachable.test(problem instanceof Error ? problem.message : String(problem))
    ? t(
        "The internet can't be reached. Check the connection, then try again.",
        "Internet není dostupný. Zkontrolujte připojení a zkuste to znovu.",
      )
    : problem;

/** Every try of one dialog is the same account: what was mistyped is mended in it. */
export async function connectService(id: string, provider: string, key: string, endpoint?: string): Promise<Account> {
  const host = endpoint?.replace(/^\w+:\/\//, "").split("/")[0] ?? "";
  const own = provider === "local" ? t("AI on this computer", "AI v tomto počítači") : host;
  const alias = freshName(services[provider] ?? own, id);
  await saveRecord("accounts", { id, alias, method: "api", provider, endpoint });
  await call("save_api_key", { id, key: key.trim() });
  return check(id);
}

/** Takes back the account of a dialog that was left without success. */
export async function dropAccount(id: string) {
  if (!workspace.get().accounts.some((account) => account.id === id)) return;
  await workspaceCall("deleteEntity", { kind: "accounts", id });
  await refreshWorkspace();
}
