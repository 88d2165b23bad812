import { call } from "../../bridge/call";
import type { Account, Agent, Setting } from "../../bridge/records";
import { createStore } from "../../bridge/store";
import { refreshWorkspace, workspace } from "../../bridge/workspace";

export interface Skill {
  name: string;
  description: string;
  /** The real path, since installers link one folder in several places. */
  folder: string;
}

export interface Plugin {
  id: string;
  name: string;
  marketplace: string;
  version: string | null;
  description: string;
  enabled: boolean;
  connector: boolean;
  folder: string;
  skills: Skill[];
}

export interface Catalog {
  claude: { folder: string; plugins: Plugin[]; skills: Skill[] };
  codex: { folder: string; connectors: string[]; skills: Skill[] };
  agents: { folder: string; skills: Skill[] };
}

/** Id of the agent for which the user is looking for skills. Kept from one skill to the next. */
export const selectedAgent = createStore("");

export interface BuiltInSkill {
  name: string;
  description: string;
  text: string;
}

/** The current version of a text of the user. */
export interface Item {
  name: string;
  kind: string;
  path: string;
  digest: string;
  content: string;
  requirements: string[];
}

/** A skill with all its files, and the reasons why agents can't get them. */
export interface Package {
  name: string;
  digest: string;
  files: { path: string; content: string }[];
  reasons: string[];
  canApply: boolean;
  blockedFiles: string[];
}

/** A skill or text that an agent has for its runs with one account. */
export interface Binding extends Setting {
  accountId: string;
  agentId: string;
  projectId: string;
  name: string;
  sourcePath: string;
  digest: string;
  /** The account at that time. With another program or sign-in, the skill has to be given again. */
  identity?: Partial<Account>;
  mode: "native-skill" | "reviewed-instructions";
  enabled: boolean;
}

declare module "../../bridge/records" {
  interface Agent {
    /** Names of the built-in skills that the agent may read. */
    tavrelSkills?: string[] | null;
  }
}
declare module "../../bridge/commands" {
  interface Results {
    local_catalog: Catalog;
    environment_action: unknown;
    inspect_environment: { items: { name: string; path: string; kind: string }[] };
    install_plugin: { ok: true };
  }
}
declare module "../../bridge/workspace" {
  interface WorkspaceActions {
    builtInSkills: { payload: object; result: BuiltInSkill[] };
    offeredPlugins: { payload: object; result: { name: string; description: string; installs: number }[] };
  }
}

export const isBinding = (row: Setting): row is Binding => row.kind === "environment-binding" && row.enabled === true;

/** Whether the account's program can use skills that the user has set up. */
export const supportsSkills = ({ method }: Account) => method === "claude-code" || method === "codex";

/** Returns the accounts that can use skills and with which the agent may work: its own, or any if it has none. */
export const accountsOf = (agent: Agent, accounts: Account[]) =>
  accounts.filter(
    (account) =>
      supportsSkills(account) && (!agent.accountId || agent.accountId === "auto" || agent.accountId === account.id),
  );

const isFor = ({ accountId, identity }: Binding, account: Account) =>
  accountId === account.id &&
  (["method", "profile", "executable"] as const).every(
    (name) => !identity || (identity[name] ?? "") === (account[name] ?? ""),
  );

/** Returns the agent's accounts with which it can't use the skill. */
export const accountsWithout = (assigned: readonly Binding[], agent: Agent, accounts: Account[]) =>
  accountsOf(agent, accounts).filter((account) => !assigned.some((binding) => isFor(binding, account)));

export const isReadOnly = (agent: Agent) => (agent.permission ?? "read-only") === "read-only";

const folderOf = (path: string) => path.slice(0, path.lastIndexOf("/"));

const skillAction = <Answer>(action: string, payload: object) =>
  call("environment_action", { action, payload }) as Promise<Answer>;

export const previewSkill = (accountId: string, path: string) =>
  skillAction<Item>("preview", { accountId, directory: folderOf(path), path, confirmed: true });

export const previewPackage = (accountId: string, path: string) =>
  skillAction<Package>("preview-native", { accountId, directory: folderOf(path), path, confirmed: true });

interface SkillAssignment {
  agent: Agent;
  projectId: string;
  item: Item;
  /** Set if the agent gets the skill with its files. */
  skillPackage?: Package;
}

/**
 * Gives an agent what the user has just read, for all accounts with which it may work. Removes the agent's earlier
 * version, which would otherwise stay in force.
 */
export async function assignSkill({ agent, projectId, item, skillPackage }: SkillAssignment, accounts: Account[]) {
  const assigned: string[] = [];
  try {
    for (const { id: accountId } of accountsOf(agent, accounts)) {
      const place = { accountId, directory: folderOf(item.path), path: item.path, agentId: agent.id, projectId };
      const digest = (skillPackage ?? item).digest;
      const { id } = await skillAction<Binding>(skillPackage ? "apply-native" : "apply", {
        ...place,
        digest,
        confirmed: true,
      });
      assigned.push(id);
    }
    const isOld = (row: Binding) =>
      row.agentId === agent.id &&
      row.projectId === projectId &&
      row.sourcePath === item.path &&
      !assigned.includes(row.id);
    for (const { id, accountId } of workspace.get().settings.filter(isBinding).filter(isOld))
      await skillAction("disable", { id, accountId });
  } finally {
    await refreshWorkspace();
  }
}

/** Lets an agent use a skill with its other accounts, too, in the exact version that the user has read. */
export async function extendToOtherAccounts(assigned: readonly Binding[], agent: Agent, accounts: Account[]) {
  const [source] = assigned;
  if (!source) return;
  const { projectId, sourcePath, digest } = source;
  try {
    for (const { id: accountId } of accountsWithout(assigned, agent, accounts)) {
      const target = { accountId, agentId: agent.id, projectId };
      if (source.mode === "native-skill") {
        const copy = { ...target, sourceBindingId: source.id, sourceAccountId: source.accountId };
        const preview = await skillAction<{ digest: string }>("preview-reuse-native", copy);
        await skillAction("reuse-native", { ...copy, digest: preview.digest, confirmed: true });
      } else {
        const place = { ...target, directory: folderOf(sourcePath), path: sourcePath };
        await skillAction("apply", { ...place, digest, confirmed: true });
      }
    }
  } finally {
    await refreshWorkspace();
  }
}

export async function removeSkill(bindings: Binding[]) {
  try {
    for (const { id, accountId } of bindings) await skillAction("disable", { id, accountId });
  } finally {
    await refreshWorkspace();
  }
}

/** Replaces skills with files by their texts, since only read-only agents can have the files. */
export async function replaceWithText(bindings: Binding[]) {
  try {
    for (const { id, accountId } of bindings) await skillAction("use-text", { id, accountId });
  } finally {
    await refreshWorkspace();
  }
}
