import { call } from "../../bridge/call";
import { type Setting, latestFirst } from "../../bridge/records";
import { refreshWorkspace, useWorkspace } from "../../bridge/workspace";
import { formatList, t } from "../../texts";
import { explain } from "../../texts/problems";
import { daysInWords } from "../schedules/schedules";

declare module "../../bridge/commands" {
  interface Results {
    workflow_action: unknown;
  }
}

export type Step =
  | { kind: "agent"; agentId: string; prompt: string; /** Set in a file if no agent here fits. */ agentName?: string }
  | { kind: "approve"; text: string };

export interface Workflow {
  id: string;
  name: string;
  steps: Step[];
  schedule: { enabled: boolean; time: string; days: number[] };
  /** Question to the user at each start. */
  input: { label: string } | null;
  /** Day and time of the last automatic start. */
  lastDate?: string | null;
  lastSlot?: string | null;
  /** Why the last automatic start failed. Removed after the next start. */
  lastError?: string;
}

export interface WorkflowRun {
  id: string;
  workflowId: string;
  name: string;
  steps: Step[];
  status: "running" | "waiting" | "completed" | "cancelled" | "failed" | "interrupted";
  /** Index of the current step. */
  step: number;
  outputs: { step: number; kind: "agent" | "approve"; taskId?: string; note?: string; at: number }[];
  activeTaskId?: string | null;
  /** Ids of its agents' runs so far, in order. */
  taskIds?: string[];
  createdAt: number;
  finishedAt?: number;
  error?: string;
}

export const isWorkflow = (row: Setting): row is Setting & Workflow => row.id.startsWith("workflow:");
const isRun = (row: Setting): row is Setting & WorkflowRun => row.id.startsWith("workflow-run:");

export const isActive = (run: WorkflowRun | undefined) => run?.status === "running" || run?.status === "waiting";

/** Returns the runs of a workflow, the newest first. */
export function useRuns(workflow: string): WorkflowRun[] {
  return latestFirst(
    useWorkspace(({ settings }) => settings.filter(isRun).filter(({ workflowId }) => workflowId === workflow)),
  );
}

type Action = "save" | "delete" | "start" | "approve" | "stop" | "export" | "import";

export async function workflowAction<Answer>(action: Action, payload: object = {}): Promise<Answer> {
  try {
    return (await call("workflow_action", { action, payload })) as Answer;
  } finally {
    await refreshWorkspace();
  }
}

export function startInWords({ schedule }: Workflow): string {
  if (!schedule.enabled) return t("You start it", "Spouštíte ho vy");
  return t("{0} at {1}", "{0} v {1}", daysInWords(schedule.days), formatList([schedule.time]));
}

export const startProblem = ({ lastError }: Workflow) =>
  lastError && t("It didn't start: {0}", "Nespustil se: {0}", explain(lastError));

export const stateOf = (
  run: WorkflowRun,
): { label: string; tone: "plain" | "you" | "agent" | "good" | "warn" | "bad" } =>
  ({
    running: { label: t("Under way", "Probíhá"), tone: "agent" as const },
    waiting: { label: t("Waiting for you", "Čeká na vás"), tone: "you" as const },
    completed: { label: t("Finished", "Hotovo"), tone: "good" as const },
    cancelled: { label: t("Stopped", "Zastaveno"), tone: "plain" as const },
    failed: { label: t("Failed", "Nepovedlo se"), tone: "bad" as const },
    interrupted: { label: t("Interrupted", "Přerušeno"), tone: "warn" as const },
  })[run.status];
