// @vitest-environment happy-dom
import { beforeEach, expect, test } from "vitest";
import { attachTo, draftAt, dropDrafts, filesIn, writeDraft } from "../bridge/drafts";
import { beginMessage } from "./newMessage";
import { go } from "./place";

const write = writeDraft("new");

const standing = () => [draftAt("new"), ...filesIn(draftAt("new/files"))];

beforeEach(() => {
  go("boards");
  dropDrafts(["new"]);
});

const begun = "Change it: ";

test.each([
  ["goes with its files when nobody goes on", () => {}, ["", "/lease.pdf"]],
  ["stays whole with a word more", () => write(`${begun}brighter`), [`${begun}brighter`, "/lease.pdf", "/rye.jpg"]],
  ["stays whole with a file more", () => attachTo("new", ["/a.jpg"]), [begun, "/lease.pdf", "/rye.jpg", "/a.jpg"]],
  ["stays whole once it was sent", () => write(begun), [begun, "/lease.pdf", "/rye.jpg"]],
  ["goes with its files when its text is emptied", () => (write("Change"), write("")), ["", "/lease.pdf"]],
])("what was begun for the person %s, however often they look elsewhere", (_, goOn, left) => {
  attachTo("new", ["/lease.pdf"]);
  beginMessage(begun, "mila", "shop", ["/rye.jpg"]);
  expect(standing()).toEqual([begun, "/lease.pdf", "/rye.jpg"]);
  goOn();
  for (const page of ["boards", "plan"]) {
    go(page);
    go("chat", "new");
    expect(standing()).toEqual(left);
  }
});

test.each(["", begun])("a text that waited there already is left as it was: “%s”", (beginning) => {
  write("Count the cups");
  beginMessage(beginning, "", "shop", ["/contract.pdf"]);
  beginMessage(beginning, "", "shop", ["/lease.pdf"]);
  expect(standing()).toEqual([["Count the cups", beginning].filter(Boolean).join("\n\n"), "/lease.pdf"]);
  go("boards");
  expect(standing()).toEqual(["Count the cups"]);
});
