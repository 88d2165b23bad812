import { expect, test, vi } from "vitest";
import { workspace } from "../../bridge/workspace";
import type { Account, Agent } from "../../bridge/records";
import { type Binding, type Item, accountsWithout, assignSkill } from "./skills";

const call = vi.hoisted(() => vi.fn());
vi.mock("../../bridge/call", () => ({ call }));

const claude = { id: "claude", method: "claude-code", profile: "default" } as Account;
const codex = { id: "codex", method: "codex" } as Account;
const agent = { id: "ada", accountId: "codex" } as Agent;
const binding = (id: string, account: Account, more: Partial<Binding> = {}) =>
  ({
    id,
    kind: "environment-binding",
    enabled: true,
    agentId: "ada",
    projectId: "",
    accountId: account.id,
    sourcePath: "/brand/SKILL.md",
    identity: { method: account.method, profile: account.profile },
    ...more,
  }) as Binding;

test("a skill is missing for the agent's other accounts, and after a change of an account's sign-in", () => {
  const given = [binding("1", claude)];
  expect(accountsWithout(given, { ...agent, accountId: "claude" }, [claude, codex])).toEqual([]);
  expect(accountsWithout(given, agent, [claude, codex])).toEqual([codex]);
  const other: Account = { ...claude, profile: "isolated" };
  expect(accountsWithout(given, { ...agent, accountId: "" }, [other, codex])).toEqual([other, codex]);
});

test("assigning a new version of a skill removes the older one", async () => {
  const settings = [binding("old", codex), binding("elsewhere", codex, { projectId: "shop" })];
  workspace.set((now) => ({ ...now, settings }));
  call.mockImplementation(async (command: string, { action }: { action: string }) =>
    command === "environment_action" && action.startsWith("apply") ? { id: "new" } : { lists: {} },
  );
  const item = { path: "/brand/SKILL.md", digest: "2" } as Item;
  await assignSkill({ agent, projectId: "", item }, [claude, codex]);
  const disabled = call.mock.calls.filter(([, { action }]) => action === "disable");
  expect(disabled.map(([, { payload }]) => payload)).toEqual([{ id: "old", accountId: "codex" }]);
});
