import { useEffect } from "react";
import { call } from "../../bridge/call";
import { listen } from "../../bridge/events";
import { createStore, useStore } from "../../bridge/store";
import { useAsync } from "../../bridge/useAsync";

/** A text that an agent keeps for the user. */
export interface Plan {
  id: string;
  agentId: string;
  title: string;
  text: string;
  updatedAt: number;
  /** "user" or "agent" */
  updatedBy: string;
  /** Earlier texts, the latest first. */
  versions: Version[];
}

export interface Version {
  text: string;
  at: number;
  by: string;
}

const planAction = (action: string, payload: object) => call("plan_action", { action, payload });

export const listPlans = async (agentId: string) => (await planAction("list", { agentId })) as Plan[];

/** Number of changes by the user. Each makes usePlans() reload. */
const changes = createStore(0);
const changePlan = async (action: string, payload: object) => {
  const answer = await planAction(action, payload);
  changes.set((count) => count + 1);
  return answer;
};
export const savePlan = async (plan: Pick<Plan, "agentId" | "title" | "text"> & { id?: string }) =>
  (await changePlan("save", plan)) as Plan;
export const deletePlan = ({ agentId, id }: Plan) => changePlan("delete", { agentId, id });

/** Marks a step as done or open. `at` is its index among the steps with the same text. */
export const tickStep = async ({ agentId, id }: Plan, step: string, at: number, done: boolean) =>
  (await changePlan("tick", { agentId, id, step, at, done })) as Plan;

/** Restores a deleted plan, including its earlier texts. */
export async function restorePlan({ agentId, title, text, versions }: Plan): Promise<Plan> {
  for (const earlier of versions.toReversed()) await planAction("save", { agentId, title, text: earlier.text });
  return savePlan({ agentId, title, text });
}

/** Loads data on plans, and reloads it whenever one may have changed. */
export function usePlans<Value>(load: () => Promise<Value>, dependencies: readonly unknown[]) {
  const plans = useAsync(load, [...dependencies, useStore(changes)]);
  const { reload } = plans;
  useEffect(() => listen("quarn:task-progress", ({ status }) => status && void reload()), [reload]);
  return plans;
}

/** Returns the key of a form's unsaved changes. */
export const draftKeyOf = ({ agentId, id = "new" }: { agentId: string; id?: string }) =>
  `agents/${agentId}/plans/${id}`;

export type ComparedLine = { text: string; changed: boolean };

/** Compares two texts. Returns the lines of each and marks those that the other one lacks. */
export function compare(before: string, after: string): [before: ComparedLine[], after: ComparedLine[]] {
  const left = before.split("\n");
  const right = after.split("\n");
  const width = right.length + 1;
  // Length of the longest common subsequence of the remaining lines.
  const common = new Uint16Array((left.length + 1) * width);
  for (let i = left.length - 1; i >= 0; i--)
    for (let j = right.length - 1; j >= 0; j--)
      common[i * width + j] =
        left[i] === right[j]
          ? common[(i + 1) * width + j + 1]! + 1
          : Math.max(common[(i + 1) * width + j]!, common[i * width + j + 1]!);
  const marked = (lines: string[]) => lines.map((text) => ({ text, changed: true }));
  const [first, second] = [marked(left), marked(right)];
  for (let i = 0, j = 0; i < left.length && j < right.length;) {
    if (left[i] === right[j]) first[i++]!.changed = second[j++]!.changed = false;
    else if (common[(i + 1) * width + j]! >= common[i * width + j + 1]!) i++;
    else j++;
  }
  return [first, second];
}
