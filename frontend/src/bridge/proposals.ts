import type { Setting } from "./records";
import { useWorkspace } from "./workspace";

/** A skill that an agent has proposed: instructions that it follows once the user has approved them. */
export interface SkillProposal extends Setting {
  agentId: string;
  agentName: string;
  name: string;
  description: string;
  instructions: string;
  status: "pending" | "approved" | "rejected";
  /** The run that proposed it. */
  runId?: string;
}

const isSkillProposal = (setting: Setting): setting is SkillProposal => setting.id.startsWith("skill-proposal:");

export const useSkillProposals = (status: SkillProposal["status"]): SkillProposal[] =>
  useWorkspace(({ settings }) => settings.filter(isSkillProposal).filter((row) => row.status === status));

/** Returns the number of skills that wait for approval. */
export const useSkillProposalCount = () => useSkillProposals("pending").length;
