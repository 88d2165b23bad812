import { type RefObject, useEffect, useRef } from "react";
import { lookedFor, wordsFor } from "../../bridge/lookedFor";
import type { ListHandle } from "../../parts/VirtualList";
import { plain, wordsOf } from "../../texts/plain";
import { listing } from "./list";
import type { Entry } from "./timeline";

function textOf(entry: Entry): string {
  if (entry.kind === "team") return "";
  return entry.kind === "answered" ? (entry.message?.text ?? entry.task?.output ?? "") : entry.text;
}

/** Returns the index of the entry that contains the most words, the latest of several. -1 if none contains any. */
export function placeOf(entries: readonly Entry[], words: readonly string[]): number {
  let best = -1;
  let most = 1;
  entries.forEach((entry, index) => {
    const text = plain(textOf(entry));
    const held = words.filter((word) => text.includes(word)).length;
    if (held >= most) [best, most] = [index, held];
  });
  return best;
}

/** Returns the start and end of each match. Normalizing the text for the comparison can change its length. */
export function partsWith(text: string, words: readonly string[]): [number, number][] {
  const letters = text.split("").map(plain);
  const places = letters.flatMap((letter, place) => Array<number>(letter.length).fill(place));
  const compared = letters.join("");
  const parts: [number, number][] = [];
  for (const word of words) {
    for (let at = compared.indexOf(word); at >= 0; at = compared.indexOf(word, at + word.length))
      parts.push([places[at]!, places[at + word.length - 1]! + 1]);
  }
  return parts;
}

function mark(element: Element, words: readonly string[]) {
  const ranges: Range[] = [];
  const texts = document.createTreeWalker(element, NodeFilter.SHOW_TEXT);
  while (texts.nextNode()) {
    const node = texts.currentNode as Text;
    for (const [begin, end] of partsWith(node.data, words)) {
      const range = new Range();
      range.setStart(node, begin);
      range.setEnd(node, end);
      ranges.push(range);
    }
  }
  CSS.highlights?.set("found", new Highlight(...ranges));
}

/** Returns the indexes of the entries that contain all words. */
export const placesOf = (entries: readonly Entry[], words: readonly string[]): number[] =>
  words.length === 0
    ? []
    : entries.flatMap((entry, index) => {
        const text = plain(textOf(entry));
        return words.every((word) => text.includes(word)) ? [index] : [];
      });

/** Highlights the words in the open conversation. Returns a function that ends this. */
function showWords(words: readonly string[]): () => void {
  const conversation = document.querySelector("[data-conversation]");
  if (!conversation || words.length === 0) return () => undefined;
  let drawn = 0;
  const draw = () => {
    drawn = 0;
    mark(conversation, words);
  };
  // Messages are rendered again each time they scroll into view.
  const watch = new MutationObserver(() => (drawn ||= requestAnimationFrame(draw)));
  watch.observe(conversation, { childList: true, subtree: true });
  draw();
  return () => {
    watch.disconnect();
    cancelAnimationFrame(drawn);
    CSS.highlights?.delete("found");
  };
}

export const useMarks = (words: readonly string[]) => useEffect(() => showWords(words), [words]);

/** If the chat was found by a search, scrolls to the matching text and highlights it. */
export function useFound(id: string, entries: readonly Entry[], list: RefObject<ListHandle | null>) {
  const words = useRef(wordsOf(wordsFor(id)));
  const end = useRef<() => void>(undefined);
  useEffect(() => {
    if (end.current || words.current.length === 0 || !list.current) return;
    const place = placeOf(entries, words.current);
    if (place >= 0) list.current.show(place);
    end.current = showWords(words.current);
  }, [entries]);
  useEffect(() => {
    lookedFor.set((last) => ({ ...last, chat: "" })); // the next visit starts at the end, unless it comes from a search
    const { query } = listing.get().filter;
    const unsubscribe = listing.subscribe(() => query === listing.get().filter.query || end.current?.());
    return () => {
      unsubscribe();
      end.current?.();
    };
  }, []);
}
