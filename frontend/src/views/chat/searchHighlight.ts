import { type RefObject, useEffect, useRef } from "react";
import { searchHit, searchWordsFor } from "../../bridge/searchHit";
import type { ListHandle } from "../../components/VirtualList";
import { normalizeText, splitWords } from "../../texts/textSearch";
import { listing } from "./list";
import type { Entry } from "./timeline";

function textOf(entry: Entry): string {
  if (entry.kind === "team") return "";
  return entry.kind === "answer" ? (entry.message?.text ?? entry.task?.output ?? "") : entry.text;
}

/** Returns the index of the entry that contains the most words, the latest of several. -1 if none contains any. */
export function findBestMatch(entries: readonly Entry[], words: readonly string[]): number {
  let best = -1;
  let most = 1;
  entries.forEach((entry, index) => {
    const text = normalizeText(textOf(entry));
    const held = words.filter((word) => text.includes(word)).length;
    if (held >= most) [best, most] = [index, held];
  });
  return best;
}

/** Returns the start and end of each match. Normalizing the text for the comparison can change its length. */
export function findRanges(text: string, words: readonly string[]): [number, number][] {
  const letters = text.split("").map(normalizeText);
  const places = letters.flatMap((letter, place) => Array<number>(letter.length).fill(place));
  const compared = letters.join("");
  const parts: [number, number][] = [];
  for (const word of words) {
    for (let at = compared.indexOf(word); at >= 0; at = compared.indexOf(word, at + word.length))
      parts.push([places[at]!, places[at + word.length - 1]! + 1]);
  }
  return parts;
}

function highlightWords(element: Element, words: readonly string[]) {
  const ranges: Range[] = [];
  const texts = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
  while (texts.nextNode()) {
    const node = texts.currentNode as Text;
    for (const [begin, end] of findRanges(node.data, words)) {
      const range = new Range();
      range.setStart(node, begin);
      range.setEnd(node, end);
      ranges.push(range);
    }
  }
  CSS.highlights?.set("found", new Highlight(...ranges));
}

/** Returns the indexes of the entries that contain all words. */
export const findMatches = (entries: readonly Entry[], words: readonly string[]): number[] =>
  words.length === 0
    ? []
    : entries.flatMap((entry, index) => {
        const text = normalizeText(textOf(entry));
        return words.every((word) => text.includes(word)) ? [index] : [];
      });

/** Highlights the words in the open conversation. Returns a function that ends this. */
function highlightInChat(words: readonly string[]): () => void {
  const conversation = document.querySelector("[data-conversation]");
  if (!conversation || words.length === 0) return () => undefined;
  let pendingFrame = 0;
  const draw = () => {
    pendingFrame = 0;
    highlightWords(conversation, words);
  };
  // Messages are rendered again each time they scroll into view.
  const watch = new MutationObserver(() => (pendingFrame ||= requestAnimationFrame(draw)));
  watch.observe(conversation, { childList: true, subtree: true });
  draw();
  return () => {
    watch.disconnect();
    cancelAnimationFrame(pendingFrame);
    CSS.highlights?.delete("found");
  };
}

export const useHighlight = (words: readonly string[]) => useEffect(() => highlightInChat(words), [words]);

/** If the chat was found by a search, scrolls to the matching text and highlights it. */
export function useScrollToSearchHit(id: string, entries: readonly Entry[], list: RefObject<ListHandle | null>) {
  const words = useRef(splitWords(searchWordsFor(id)));
  const end = useRef<() => void>(undefined);
  useEffect(() => {
    if (end.current || words.current.length === 0 || !list.current) return;
    const index = findBestMatch(entries, words.current);
    if (index >= 0) list.current.show(index);
    end.current = highlightInChat(words.current);
  }, [entries]);
  useEffect(() => {
    searchHit.set((last) => ({ ...last, chat: "" })); // the next visit starts at the end, unless it comes from a search
    const { query } = listing.get().filter;
    const unsubscribe = listing.subscribe(() => query === listing.get().filter.query || end.current?.());
    return () => {
      unsubscribe();
      end.current?.();
    };
  }, []);
}
