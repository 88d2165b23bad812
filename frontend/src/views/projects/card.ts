import { call } from "../../bridge/call";
import { dropUnsaved, hasUnsaved, unsavedAt } from "../../bridge/drafts";

export type CardSection = "about" | "decisions" | "now" | "brand";
export type CardTexts = Partial<Record<CardSection, string>>;

export const cardAction = (action: string, payload: object) => call("project_card_action", { action, payload });

/** Returns the key of the card's unsaved changes. */
export const draftKeyOf = (project: string) => `projects/${project}/card`;

/** Returns functions that save or drop the user's changes on the card, for the form that contains it. */
export const unsavedCard = (project: string) => ({
  save: async () => {
    const draftKey = draftKeyOf(project);
    if (hasUnsaved(draftKey))
      await cardAction("save", { projectId: project, sections: unsavedAt<CardTexts>(draftKey) });
  },
  discard: () => dropUnsaved(draftKeyOf(project)),
});

/** Adds a proposal to the card, after saving what the user has written there meanwhile. */
export async function acceptProposal(proposal: { id: string; projectId: string }, text?: string) {
  const unsaved = unsavedCard(proposal.projectId);
  await unsaved.save();
  await cardAction("accept", { id: proposal.id, text });
  unsaved.discard();
}
