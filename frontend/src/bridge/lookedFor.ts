import { createStore } from "./store";

/** The chat that the person has chosen from a search, and what they looked for: it opens where the words stand. */
export const lookedFor = createStore({ chat: "", words: "", turn: 0 });

export const lookFor = (chat: string, words: string) =>
  lookedFor.set(({ turn }) => ({ chat, words: words.trim(), turn: turn + 1 }));

export const wordsFor = (id: string) => {
  const { chat, words } = lookedFor.get();
  return chat === id ? words : "";
};
