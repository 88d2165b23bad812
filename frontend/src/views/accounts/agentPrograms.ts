import type { Account } from "../../bridge/records";
import { saveRecord } from "../../bridge/workspace";
import { t } from "../../texts";
import { checkAccount, unusedName } from "./connectAccount";

declare module "../../bridge/workspace" {
  interface WorkspaceActions {
    detectAcp: { payload: { acpAgent: string; command?: string }; result: string | null };
  }
}

/** Known programs that speak the Agent Client Protocol, by `acpAgent`. They need no command. */
export const knownAgents: Record<string, string> = {
  opencode: "OpenCode",
  qwen: "Qwen Code",
  goose: "Goose",
  antigravity: "Antigravity",
  gemini: "Gemini CLI",
};

export const customProgram = "custom";

export const programName = ({ acpAgent, command }: Pick<Account, "acpAgent" | "command">): string =>
  knownAgents[acpAgent ?? customProgram] ??
  (command?.split("/").pop() || t("Another agent program", "Jiný program agenta"));

type AgentProgram = Pick<Account, "acpAgent" | "command" | "args" | "homeAccount">;

/** Saves a new or changed account and checks it. */
export async function connectAgentProgram(account: Partial<Account> & { id: string }, program: AgentProgram) {
  const isOwn = program.acpAgent === customProgram;
  await saveRecord("accounts", {
    ...account,
    alias: account.alias?.trim() || unusedName(programName(program), account.id),
    method: "acp",
    provider: "acp",
    profile: "default",
    ...program,
    command: isOwn ? program.command : undefined,
    args: isOwn ? program.args : undefined,
  });
  return checkAccount(account.id);
}
