// @vitest-environment happy-dom
import { expect, test, vi } from "vitest";
import type { Account, Agent } from "../../bridge/records";
import { type Schedule, followLanguage, readyMade, withAccount } from "./schedules";

const call = vi.hoisted(() => vi.fn(async () => false));
vi.mock("../../bridge/call", () => ({ call }));

test("ready-made tasks follow the language of the page, and what the person has written into them stays", async () => {
  const schedule = (id: string, prompt: string) => ({ id, prompt }) as Schedule;
  const { news, attention } = readyMade("cs");
  await followLanguage([
    schedule("as-it-was", news),
    schedule("longer", `${attention} Look at my balcony plants, too.`),
    schedule("other-middle", news.replace("Choose what matters most", "Only about trains")),
    schedule("english", readyMade("en").morning),
  ]);
  expect(call.mock.calls).toEqual([
    ["schedule_action", { action: "localizePreset", payload: { id: "as-it-was", prompt: readyMade("en").news } }],
  ]);
});

test("a schedule names a connected account where its agent leaves it open", () => {
  const accounts = [
    { id: "old", method: "claude-code", status: "not-configured" },
    { id: "key", method: "api", status: "connected" },
    { id: "claude", method: "claude-code", status: "connected" },
  ] as Account[];
  const chosen = (agent: Partial<Agent>, accountId = "") =>
    withAccount({ accountId } as Schedule, agent as Agent, accounts).accountId;
  expect(chosen({})).toBe("claude");
  expect(chosen({ accountId: "key" })).toBe("");
  expect(chosen({}, "key")).toBe("key");
});
