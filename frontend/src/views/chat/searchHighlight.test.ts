import { expect, test } from "vitest";
import { splitWords } from "../../texts/textSearch";
import { findRanges, findBestMatch } from "./searchHighlight";
import type { Entry } from "./timeline";

const said = ["Kolik stojí Čaj?", "Čaj stojí sto korun.", "A káva?", "Sto deset."].map((text, index): Entry => ({
  kind: "request",
  key: String(index),
  text,
  files: [],
  added: false,
}));

test.each([
  [["caj"], 1],
  [["caj", "kolik"], 0],
  [["sto", "korun"], 1],
  [["sto"], 3],
  [["mleko"], -1],
])("the best match for %j is message %i", (words, place) => {
  expect(findBestMatch(said, words)).toBe(place);
});

test.each([
  ["Příliš žluťoučký", "zlut", "žluť"],
  ["İstanbul'da güzel bir gün", "gun", "gün"],
  ["Die Straße nach Łódź", "strasse", "Straße"],
  ["회고 한국", "한국", "한국"],
  ["قال: شكرًا يا أحمد", "شكرا", "شكرًا"],
  ["No match", "other", undefined],
])("in “%s”, the match for %s is highlighted", (text, word, marked) => {
  expect(findRanges(text, splitWords(word)).map(([begin, end]) => text.slice(begin, end))).toEqual(
    marked ? [marked] : [],
  );
});
