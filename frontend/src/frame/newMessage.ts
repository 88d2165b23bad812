import { useEffect } from "react";
import { attachTo, draftAt, writeDraft, writeFiles } from "../bridge/drafts";
import { go } from "./place";

const write = writeDraft("new");
const filesBeside = () => draftAt("new/files");

const nothing = { text: "", files: "", before: [] as string[] };

/** The beginning that was written last, the files that stood beside it then, and which of them were there before. */
let begun = nothing;

/** What nobody has gone on with goes, its files included. Whoever has written or attached something keeps it all. */
function dropBeginning() {
  if (draftAt("new") === begun.text && filesBeside() === begun.files) {
    write("");
    writeFiles("new", () => begun.before);
  }
  begun = nothing;
}

/**
 * Begins a message in a new chat, to an agent and about a project if they are given, with files beside it; the person
 * finishes it.
 */
export function beginMessage(beginning: string, agentId = "", projectId = "", files: readonly string[] = []) {
  dropBeginning();
  write((draft) =>
    draft && beginning && draft !== beginning ? `${draft.trimEnd()}\n\n${beginning}` : draft || beginning,
  );
  const before = attachTo("new", files);
  begun = { text: beginning, files: filesBeside(), before };
  go("chat", "new", ...(agentId || projectId ? [agentId, projectId] : []));
}

/** A beginning that nobody went on with is gone with the page: the next chat may be with somebody else. */
export function useBeginning() {
  useEffect(() => {
    const [own, at] = [begun, location.hash];
    return () => {
      if (begun === own && location.hash !== at) dropBeginning();
    };
  }, []);
}
