import { call } from "../../bridge/call";
import { refreshAccount, reportsUsage } from "../../bridge/limits";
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
    /** Name of the user's shell if it didn't return the environment of a terminal, otherwise null. */
    silent_shell: string | null;
  }
}

export interface SignIn {
  status: "starting" | "waiting" | "checking" | "done" | "failed" | "cancelled";
  method?: MethodName;
  url?: string | null;
  code?: string | null;
  error?: string | null;
  /** Set if the sign-in page could not be opened. */
  browserError?: string;
}

/** An agent program on this computer that Tavrel supports. */
export interface Program {
  method: MethodName;
  provider: string;
  name: string;
  detail: () => string;
  /** URL of the download page. */
  page: string;
  /** URL of the page where users create an API key. */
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
        "Models that run on this computer and only answer questions. Agents may remember what you say, and other AI services can then read it.",
        "Modely, které běží na tomto počítači a jen odpovídají na otázky. Agenti si mohou zapamatovat, co řeknete, a pak to mohou číst i jiné služby AI.",
      ),
    page: "https://ollama.com/download",
  },
];

/** Services that take an API key. The back end knows their addresses. */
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

/** Returns an unused account name, with a number appended if necessary. */
export function unusedName(name: string, id: string): string {
  const taken = workspace.get().accounts.filter((account) => account.id !== id);
  for (let number = 1; ; number++) {
    const next = number === 1 ? name : `${name} ${number}`;
    if (!taken.some(({ alias }) => alias === next)) return next;
  }
}

export async function checkAccount(id: string): Promise<Account> {
  const account = await call("check_account", { id });
  await refreshWorkspace();
  return account;
}

/**
 * Whether the sign-in has expired, according to the account's figures. Returns false if they don't arrive within 30
 * seconds; a check then finds out.
 */
export async function isSignedOut(account: Account): Promise<boolean> {
  const timeout = 30_000;
  const usage = reportsUsage(account)
    ? await Promise.race([
        refreshAccount(account.id, true).catch(() => undefined),
        new Promise<undefined>((resolve) => setTimeout(resolve, timeout)),
      ])
    : undefined;
  return Boolean(methodOf(account).reports) && usage?.authStatus === "expired";
}

/** Whether the account was created for imported chats and has never answered. */
const isForImports = ({ id, lastSuccess }: Account) => id.startsWith("import-") && !lastSuccess;

/**
 * Creates an account for a program, or reuses one from an unfinished attempt, and checks it. With `another`, an account
 * whose sign-in has expired is not reused.
 */
export async function connectProgram({ method, provider, name }: Program, another: boolean): Promise<Account> {
  const known = workspace.get().accounts.filter((account) => account.method === method && !isForImports(account));
  // Only one account can use the program's own sign-in. Further accounts get an isolated profile.
  const isTaken = known.some(({ profile }) => profile === "default");
  const unfinished =
    isTaken && known.find(({ status, lastSuccess }) => status !== "connected" && !(another && lastSuccess));
  if (unfinished) return checkAccount(unfinished.id);
  const profile = isTaken ? "isolated" : "default";
  const id = crypto.randomUUID();
  await saveRecord("accounts", { id, alias: unusedName(name, id), method, provider, profile });
  return checkAccount(id);
}

function originOf(address: string): string | undefined {
  try {
    return new URL(address.trim()).origin;
  } catch {
    return undefined;
  }
}

/** Adds the scheme if it is missing: http for local services, https for others. */
export const completeUrl = (typed: string, provider: string) =>
  typed.includes("://") ? typed.trim() : `${provider === "local" ? "http" : "https"}://${typed.trim()}`;

/** Returns "local" for a custom service with a plain HTTP address on this computer. */
export const serviceAt = (service: string, typed: string) =>
  service === "custom" && /^http:\/\/(localhost|127\.0\.0\.1|\[::1\])(:|\/|$)/i.test(typed.trim()) ? "local" : service;

/** Whether both addresses have the same origin, so that a key for one may be sent to the other. */
export const isSameOrigin = (left: string, right: string) => {
  const origin = originOf(left);
  return origin !== undefined && origin === originOf(right);
};

/**
 * Saves the key of an account that has moved to another host. On failure, deletes the old key, which the new host must
 * never get.
 */
export async function replaceKey(id: string, key: string) {
  try {
    await call("save_api_key", { id, key });
  } catch (problem) {
    await call("save_api_key", { id, key: "" });
    throw problem;
  }
}

/** Returns the error of a check, undefined if the account connected. */
export const connectionProblem = ({ status, diagnostics }: Account): unknown =>
  status === "connected"
    ? undefined
    : (diagnostics ?? t("The service didn't accept the key.", "Služba klíč nepřijala."));

const unreachable = /ENOTFOUND|EAI_AGAIN|ENETUNREACH|ETIMEDOUT|getaddrinfo|fetch failed|resolve host|dns error/i;

/** Replaces errors that mean a missing internet connection, which programs word differently, if at all. */
export const toConnectionProblem = (problem: unknown): unknown =>
  !navigator.onLine || unreachable.test(problem instanceof Error ? problem.message : String(problem))
    ? t(
        "The internet can't be reached. Check the connection, then try again.",
        "Internet není dostupný. Zkontrolujte připojení a zkuste to znovu.",
      )
    : problem;

/** Saves an account with its key and checks it. Retries in a dialog pass the same id and correct that account. */
export async function connectService(id: string, provider: string, key: string, endpoint?: string): Promise<Account> {
  const host = endpoint?.replace(/^\w+:\/\//, "").split("/")[0] ?? "";
  const own = provider === "local" ? t("AI on this computer", "AI v tomto počítači") : host;
  const alias = unusedName(services[provider] ?? own, id);
  await saveRecord("accounts", { id, alias, method: "api", provider, endpoint });
  await call("save_api_key", { id, key: key.trim() });
  return checkAccount(id);
}

/** Deletes the account that an abandoned dialog has created. */
export async function dropAccount(id: string) {
  if (!workspace.get().accounts.some((account) => account.id === id)) return;
  await workspaceCall("deleteEntity", { kind: "accounts", id });
  await refreshWorkspace();
}
