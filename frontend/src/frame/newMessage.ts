import { preparedDrafts, draftAt, parseAttachments, writeAttachments } from "../bridge/drafts";
import { subscribeToRoute, navigate } from "./route";

const nothing = { at: "", files: [] as string[] };

/** Address of the message that was prepared last, and the files that were attached to it. */
let last = nothing;

/**
 * Discards a prepared message that the user has not edited, and its files if there is no text. The next chat may be
 * with another agent.
 */
function discardPrepared() {
  const { files } = last;
  last = nothing;
  preparedDrafts.set({});
  if (files.length > 0 && !draftAt("new"))
    writeAttachments("new", (paths) => paths.filter((path) => !files.includes(path)));
}

subscribeToRoute(() => location.hash !== last.at && discardPrepared());

/** Sets the recipient of the next new chat. It is stored with the message as soon as the user writes something. */
export const setRecipient = (recipient: object) =>
  preparedDrafts.set((all) => ({ ...all, "new/for/chat": JSON.stringify(recipient) }));

/** Prepares a message in a new chat, which the user finishes. Agent, project and attached files are optional. */
export function prepareMessage(beginning: string, agentId = "", projectId = "", files: readonly string[] = []) {
  discardPrepared();
  navigate("chat", "new", ...(agentId || projectId ? [agentId, projectId] : []));
  const text = draftAt("new");
  const before = parseAttachments(draftAt("new/files"));
  const more = files.filter((path) => !before.includes(path));
  last = { at: location.hash, files: more };
  preparedDrafts.set({
    new: text && beginning ? `${text.trimEnd()}\n\n${beginning}` : text || beginning,
    "new/files": JSON.stringify([...before, ...more]),
  });
}
