import type { Setting } from "./records";
import { useWorkspace } from "./workspace";

/** Steps that an agent would like to follow from now on, or follows since the person said yes. */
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

/** How many skills wait for the person's yes. */
export const useProposedSkills = () => useSkillProposals("pending").length;
