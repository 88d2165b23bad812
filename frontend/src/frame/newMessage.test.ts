// @vitest-environment happy-dom
import { beforeEach, expect, test } from "vitest";
import { attachFiles, draftAt, dropDrafts, parseAttachments, writeDraft } from "../bridge/drafts";
import { prepareMessage } from "./newMessage";
import { navigate } from "./route";

const write = writeDraft("new");

const standing = () => [draftAt("new"), ...parseAttachments(draftAt("new/files"))];

beforeEach(() => {
  navigate("boards");
  dropDrafts(["new"]);
});

const begun = "Change it: ";

test.each([
  ["is discarded with its files if the user doesn't edit it", () => {}, ["", "/lease.pdf"]],
  [
    "is kept if the user changes its text",
    () => write(`${begun}brighter`),
    [`${begun}brighter`, "/lease.pdf", "/rye.jpg"],
  ],
  [
    "is kept if the user attaches a file",
    () => attachFiles("new", ["/a.jpg"]),
    [begun, "/lease.pdf", "/rye.jpg", "/a.jpg"],
  ],
  ["is kept if its text is written again", () => write(begun), [begun, "/lease.pdf", "/rye.jpg"]],
  ["is discarded with its files if the user deletes its text", () => (write("Change"), write("")), ["", "/lease.pdf"]],
])("a prepared message %s, also after visits to other pages", (_, change, left) => {
  attachFiles("new", ["/lease.pdf"]);
  prepareMessage(begun, "mila", "shop", ["/rye.jpg"]);
  expect(standing()).toEqual([begun, "/lease.pdf", "/rye.jpg"]);
  change();
  for (const page of ["boards", "plan"]) {
    navigate(page);
    navigate("chat", "new");
    expect(standing()).toEqual(left);
  }
});

test.each(["", begun])("a prepared message keeps the user's earlier draft: “%s”", (beginning) => {
  write("Count the cups");
  prepareMessage(beginning, "", "shop", ["/contract.pdf"]);
  prepareMessage(beginning, "", "shop", ["/lease.pdf"]);
  expect(standing()).toEqual([["Count the cups", beginning].filter(Boolean).join("\n\n"), "/lease.pdf"]);
  navigate("boards");
  expect(standing()).toEqual(["Count the cups"]);
});
