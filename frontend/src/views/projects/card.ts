import { call } from "../../bridge/call";
import { dropUnsaved, hasUnsaved, unsavedAt } from "../../bridge/drafts";

export type Part = "about" | "decisions" | "now" | "brand";
export type Texts = Partial<Record<Part, string>>;

export const act = (action: string, payload: object) => call("project_card_action", { action, payload });

/** Where a project's card keeps what was not saved yet. */
export const placeOf = (project: string) => `projects/${project}/card`;

/** What the person has changed on the card, for the form around it. */
export const writtenOnCard = (project: string) => ({
  save: async () => {
    const place = placeOf(project);
    if (hasUnsaved(place)) await act("save", { projectId: project, sections: unsavedAt<Texts>(place) });
  },
  forget: () => dropUnsaved(placeOf(project)),
});

/** Puts a proposal on the card, with what the person has written there meanwhile. */
export async function accept(proposal: { id: string; projectId: string }, text?: string) {
  const written = writtenOnCard(proposal.projectId);
  await written.save();
  await act("accept", { id: proposal.id, text });
  written.forget();
}
