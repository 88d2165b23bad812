import type { Agent, Setting } from "./records";
import { useWorkspace } from "./workspace";

export function sortByLastUse(agents: readonly Agent[], settings: readonly Setting[]): Agent[] {
  const order = (settings.find(({ id }) => id === "agent-order") as { ids?: string[] } | undefined)?.ids ?? [];
  const position = new Map(order.map((id, index) => [id, index]));
  return agents.toSorted(
    (left, right) => (position.get(left.id) ?? Infinity) - (position.get(right.id) ?? Infinity) || 0,
  );
}

/** Returns the agents, the most recently messaged first. The back end maintains this order. */
export const useAgentsByLastUse = (): Agent[] =>
  useWorkspace(({ agents, settings }) => sortByLastUse(agents, settings));
