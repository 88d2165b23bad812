// @vitest-environment happy-dom
import { renderHook } from "@testing-library/react";
import { expect, test } from "vitest";
import { attachTo, draftAt, filesIn, writeDraft, writeFiles } from "../bridge/drafts";
import { beginMessage, useBeginning } from "./newMessage";
import { go } from "./place";

const write = writeDraft("new");

test.each([
  ["goes with its files when nobody goes on", () => {}, "", ["/lease.pdf"]],
  [
    "stays whole with a word more",
    () => write((text) => `${text}brighter`),
    "Change it: brighter",
    ["/lease.pdf", "/rye.jpg"],
  ],
  [
    "stays whole with a file more",
    () => attachTo("new", ["/like this.jpg"]),
    "Change it: ",
    ["/lease.pdf", "/rye.jpg", "/like this.jpg"],
  ],
  [
    "stays whole while it is being sent",
    () => renderHook(useBeginning).result.current(),
    "Change it: ",
    ["/lease.pdf", "/rye.jpg"],
  ],
])("what was begun for the person %s, however often they look elsewhere", (_, goOn, text, files) => {
  write("");
  writeFiles("new", () => ["/lease.pdf"]);
  beginMessage("Change it: ", "mila", "shop", ["/rye.jpg"]);
  goOn();
  for (const page of ["boards", "plan"]) {
    const chat = renderHook(useBeginning);
    go(page);
    chat.unmount();
    go("chat", "new");
  }
  expect([draftAt("new"), filesIn(draftAt("new/files"))]).toEqual([text, files]);
});

test.each(["", "Change it: "])("a text that waited there already is left as it was: “%s”", (beginning) => {
  write("Count the cups");
  writeFiles("new", () => []);
  beginMessage(beginning, "", "shop", ["/contract.pdf"]);
  const chat = renderHook(useBeginning);
  go("boards");
  chat.unmount();
  expect([draftAt("new"), filesIn(draftAt("new/files"))]).toEqual(["Count the cups", []]);
});
