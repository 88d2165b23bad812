import { useEffect } from "react";
import { attachTo, draftAt, writeDraft, writeFiles } from "../bridge/drafts";
import { go } from "./place";

const write = writeDraft("new");
const filesBeside = () => draftAt("new/files");

const nothing = { text: "", files: "", before: { text: "", files: [] as string[] } };

/** The message as it was begun last, and what stood there before. */
let begun = nothing;

/** What nobody has gone on with goes, its files included. Whoever has written or attached something keeps it all. */
function dropBeginning() {
  const { text, files, before } = begun;
  if (draftAt("new") === text && filesBeside() === files) {
    write(before.text);
    writeFiles("new", () => before.files);
  }
  begun = nothing;
}

/**
 * Begins a message in a new chat, to an agent and about a project if they are given, with files beside it; the person
 * finishes it.
 */
export function beginMessage(beginning: string, agentId = "", projectId = "", files: readonly string[] = []) {
  dropBeginning();
  const draft = draftAt("new");
  const text = draft === beginning ? "" : draft;
  write(text && beginning ? `${text.trimEnd()}\n\n${beginning}` : text || beginning);
  const before = { text, files: attachTo("new", files) };
  begun = { text: draftAt("new"), files: filesBeside(), before };
  go("chat", "new", ...(agentId || projectId ? [agentId, projectId] : []));
}

/**
 * A beginning that nobody went on with is gone with the page: the next chat may be with somebody else. Gives what says
 * that it is being sent; then it stays until it has arrived.
 */
export function useBeginning() {
  useEffect(() => {
    const [own, at] = [begun, location.hash];
    return () => {
      if (begun === own && location.hash !== at) dropBeginning();
    };
  }, []);
  return () => void (begun = nothing);
}
