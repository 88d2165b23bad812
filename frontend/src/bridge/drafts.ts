import { changeKept, useKept } from "./interfaceState";

/** What the person has written at one place and not sent yet, such as a chat's id. It survives a restart. */
export function useDraft(place: string): [text: string, write: (text: string) => void] {
  const draft = useKept("chatDrafts")?.[place];
  const write = (text: string) =>
    changeKept("chatDrafts", (drafts) => {
      const { [place]: _, ...others } = { ...drafts };
      return text ? { ...others, [place]: text } : others;
    });
  return [typeof draft === "string" ? draft : "", write];
}
