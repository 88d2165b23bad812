import { expect, test } from "vitest";
import { wordsOf } from "../../texts/plain";
import { partsWith, placeOf } from "./found";
import type { Entry } from "./timeline";

const said = ["Kolik stojí Čaj?", "Čaj stojí sto korun.", "A káva?", "Sto deset."].map((text, index): Entry => ({
  kind: "asked",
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
])("the words %j stand in message %i", (words, place) => {
  expect(placeOf(said, words)).toBe(place);
});

test.each([
  ["Příliš žluťoučký", "zlut", "žluť"],
  ["İstanbul'da güzel bir gün", "gun", "gün"],
  ["Die Straße nach Łódź", "strasse", "Straße"],
  ["회고 한국", "한국", "한국"],
  ["قال: شكرًا يا أحمد", "شكرا", "شكرًا"],
  ["No match", "other", undefined],
])("in “%s” the word %s is marked where it stands", (text, word, marked) => {
  expect(partsWith(text, wordsOf(word)).map(([begin, end]) => text.slice(begin, end))).toEqual(marked ? [marked] : []);
});
