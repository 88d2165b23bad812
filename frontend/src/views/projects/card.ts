import { call } from "../../bridge/call";
import { dropUnsaved, hasUnsaved, unsavedAt } from "../../bridge/drafts";

export type Part = "about" | "decisions" | "now" | "brand";
export type Texts = Partial<Record<Part, string>>;

export const act = (action: string, payload: object) => call("project_card_action", { action, payload });

/** Returns the key of the card's unsaved changes. */
export const placeOf = (project: string) => `projects/${project}/card`;

/** Returns functions that save or drop the user's changes on the card, for the form that contains it. */
export const writtenOnCard = (project: string) => ({
  save: async () => {
    const place = placeOf(project);
    if (hasUnsaved(place)) await act("save", { projectId: project, sections: unsavedAt<Texts>(place) });
  },
  forget: () => dropUnsaved(placeOf(project)),
});

/** Adds a proposal to the card, after saving what the user has written there meanwhile. */
export async function accept(proposal: { id: string; projectId: string }, text?: string) {
  const written = writtenOnCard(proposal.projectId);
  await written.save();
  await act("accept", { id: proposal.id, text });
  written.forget();
}
