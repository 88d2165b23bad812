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
  | { kind: "agent"; agentId: string; prompt: string; /** In a file whose agent nobody here is. */ agentName?: string }
  | { kind: "approve"; text: string };

export interface Workflow {
  id: string;
  name: string;
  steps: Step[];
  schedule: { enabled: boolean; time: string; days: number[] };
  /** What the person is asked at each start. */
  input: { label: string } | null;
  /** The day of the last start that it made by itself. */
  lastDate?: string | null;
  lastSlot?: string | null;
  /** Why it didn't start by itself; gone once it has started. */
  lastError?: string;
}

export interface WorkflowRun {
  id: string;
  workflowId: string;
  name: string;
  steps: Step[];
  status: "running" | "waiting" | "completed" | "cancelled" | "failed" | "interrupted";
  /** The one it is at, from 0. */
  step: number;
  outputs: { step: number; kind: "agent" | "approve"; taskId?: string; note?: string; at: number }[];
  activeTaskId?: string | null;
  /** All that its agents were given so far, in that order. */
  taskIds?: string[];
  createdAt: number;
  finishedAt?: number;
  error?: string;
}

export const isWorkflow = (row: Setting): row is Setting & Workflow => row.id.startsWith("workflow:");
const isRun = (row: Setting): row is Setting & WorkflowRun => row.id.startsWith("workflow-run:");

export const isAtWork = (run: WorkflowRun | undefined) => run?.status === "running" || run?.status === "waiting";

/** The newest first. */
export function useRuns(workflow: string): WorkflowRun[] {
  return latestFirst(
    useWorkspace(({ settings }) => settings.filter(isRun).filter(({ workflowId }) => workflowId === workflow)),
  );
}

type Action = "save" | "delete" | "start" | "approve" | "stop" | "export" | "import";

export async function act<Answer>(action: Action, payload: object = {}): Promise<Answer> {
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

export const whyNotStarted = ({ lastError }: Workflow) =>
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
