import { expect, test, vi } from "vitest";
import { workspace } from "../../bridge/workspace";
import type { Account, Agent } from "../../bridge/records";
import { type Binding, type Item, accountsWithout, give } from "./setup";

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

test("an agent lacks what it was given where it works with another account, or that one with another sign-in", () => {
  const given = [binding("1", claude)];
  expect(accountsWithout(given, { ...agent, accountId: "claude" }, [claude, codex])).toEqual([]);
  expect(accountsWithout(given, agent, [claude, codex])).toEqual([codex]);
  const other: Account = { ...claude, profile: "isolated" };
  expect(accountsWithout(given, { ...agent, accountId: "" }, [other, codex])).toEqual([other, codex]);
});

test("the new version of a skill leaves no older one in force", async () => {
  const settings = [binding("old", codex), binding("elsewhere", codex, { projectId: "shop" })];
  workspace.set((now) => ({ ...now, settings }));
  call.mockImplementation(async (command: string, { action }: { action: string }) =>
    command === "environment_action" && action.startsWith("apply") ? { id: "new" } : { lists: {} },
  );
  const item = { path: "/brand/SKILL.md", digest: "2" } as Item;
  await give({ agent, projectId: "", item }, [claude, codex]);
  const disabled = call.mock.calls.filter(([, { action }]) => action === "disable");
  expect(disabled.map(([, { payload }]) => payload)).toEqual([{ id: "old", accountId: "codex" }]);
});
