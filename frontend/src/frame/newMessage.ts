import { begun, draftAt, filesIn, writeFiles } from "../bridge/drafts";
import { followPlace, go } from "./place";

const nothing = { at: "", files: [] as string[] };

/** The address of the message that was begun last, and the files that were put beside it. */
let last = nothing;

/** The next chat may be with somebody else: what nobody has gone on with is gone, and so are files without a text. */
function leave() {
  const { files } = last;
  last = nothing;
  begun.set({});
  if (files.length > 0 && !draftAt("new")) writeFiles("new", (paths) => paths.filter((path) => !files.includes(path)));
}

followPlace(() => location.hash !== last.at && leave());

/**
 * Begins a message in a new chat, to an agent and about a project if they are given, with files beside it; the person
 * finishes it.
 */
export function beginMessage(beginning: string, agentId = "", projectId = "", files: readonly string[] = []) {
  leave();
  go("chat", "new", ...(agentId || projectId ? [agentId, projectId] : []));
  const text = draftAt("new");
  const before = filesIn(draftAt("new/files"));
  const more = files.filter((path) => !before.includes(path));
  last = { at: location.hash, files: more };
  begun.set({
    new: text && beginning ? `${text.trimEnd()}\n\n${beginning}` : text || beginning,
    "new/files": JSON.stringify([...before, ...more]),
  });
}
