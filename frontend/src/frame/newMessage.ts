import { useEffect } from "react";
import { writeDraft } from "../bridge/drafts";
import { currentPlace, go } from "./place";

const write = writeDraft("new");

/** The beginning that was written last: another one takes its place. */
let begun = "";

/** Begins a message in a new chat, to an agent and about a project if they are given; the person finishes it. */
export function beginMessage(beginning: string, agentId = "", projectId = "") {
  write((draft) =>
    draft && draft !== begun && draft !== beginning ? `${draft.trimEnd()}\n\n${beginning}` : beginning,
  );
  begun = beginning;
  go("chat", "new", ...(agentId || projectId ? [agentId, projectId] : []));
}

/** A beginning that nobody went on with is gone with the page: the next chat may be with somebody else. */
export function useBeginning() {
  useEffect(
    () => () => {
      const { page, rest } = currentPlace();
      if (page !== "chat" || rest[0] !== "new") write((text) => (text === begun ? "" : text));
    },
    [],
  );
}
