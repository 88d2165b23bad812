import { expect, test } from "vitest";
import { sortByLastUse } from "./agentOrder";
import type { Agent } from "./records";

test("agents are sorted by their last message, the others keep their order", () => {
  const agents = ["old", "ada", "gone", "ben"].map((id) => ({ id }) as Agent);
  const order = { id: "agent-order", ids: ["ben", "ada", "removed"] };
  expect(sortByLastUse(agents, [order]).map(({ id }) => id)).toEqual(["ben", "ada", "old", "gone"]);
});
