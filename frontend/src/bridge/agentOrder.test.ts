import { expect, test } from "vitest";
import { inOrderOfUse } from "./agentOrder";
import type { Agent } from "./records";

test("the agents that were written to last come first, the others as they were", () => {
  const agents = ["old", "ada", "gone", "ben"].map((id) => ({ id }) as Agent);
  const order = { id: "agent-order", ids: ["ben", "ada", "removed"] };
  expect(inOrderOfUse(agents, [order]).map(({ id }) => id)).toEqual(["ben", "ada", "old", "gone"]);
});
