import type { Agent, Setting } from "./records";
import { useWorkspace } from "./workspace";

export function inOrderOfUse(agents: readonly Agent[], settings: readonly Setting[]): Agent[] {
  const order = (settings.find(({ id }) => id === "agent-order") as { ids?: string[] } | undefined)?.ids ?? [];
  const place = new Map(order.map((id, index) => [id, index]));
  return agents.toSorted((left, right) => (place.get(left.id) ?? Infinity) - (place.get(right.id) ?? Infinity) || 0);
}

/** Returns the agents, the most recently messaged first. The back end maintains this order. */
export const useAgentsInOrder = (): Agent[] => useWorkspace(({ agents, settings }) => inOrderOfUse(agents, settings));
