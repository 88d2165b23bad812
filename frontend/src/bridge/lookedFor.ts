import { createStore } from "./store";

/** The chat that the user chose in a search, and the search words. The chat opens at the message that contains them. */
export const lookedFor = createStore({ chat: "", words: "", turn: 0 });

export const lookFor = (chat: string, words: string) =>
  lookedFor.set(({ turn }) => ({ chat, words: words.trim(), turn: turn + 1 }));

export const wordsFor = (id: string) => {
  const { chat, words } = lookedFor.get();
  return chat === id ? words : "";
};
