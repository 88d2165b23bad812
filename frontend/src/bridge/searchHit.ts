import { createStore } from "./store";

/**
 * The chat that the user chose in a search, and the search words. The chat opens at the message that contains them.
 * `count` changes with each choice, also if it is the same again.
 */
export const searchHit = createStore({ chat: "", words: "", count: 0 });

export const setSearchHit = (chat: string, words: string) =>
  searchHit.set(({ count }) => ({ chat, words: words.trim(), count: count + 1 }));

export const searchWordsFor = (id: string) => {
  const { chat, words } = searchHit.get();
  return chat === id ? words : "";
};
