// @vitest-environment happy-dom
import { expect, test } from "vitest";
import type { Document } from "./documents";
import { type Entry, type Listing, entriesOf } from "./files";

const document = (title: string, changes: Partial<Document> = {}): Document => ({
  id: title,
  title,
  projectId: "garden",
  bytes: 100,
  passages: 1,
  addedAt: 50,
  ...changes,
});

const listing: Listing = {
  folders: [
    { place: "work", folder: "", path: "/garden", items: "- 1 Plans/100 40 Lease.txt/100 60 Prices.txt/", title: "" },
    { place: "own", folder: "", path: "/own", items: "- 1 Invoices/100 40 House style.txt/", title: "" },
  ],
};
const documents = {
  own: [document("Lease.txt"), document("Prices.txt"), document("From elsewhere.txt")],
  shared: [document("House style.txt", { projectId: "" }), document("For all.txt", { projectId: "" })],
};
const describe = (entries: Entry[]) =>
  entries.map(({ name, parent, document }) => name + (document ? (parent ? " (known file)" : " (document)") : ""));

test("the project's folders and the documents that agents know are shown as one list", () => {
  expect(describe(entriesOf(listing, documents, "name", ""))).toEqual([
    "Invoices",
    "Plans",
    "From elsewhere.txt (document)",
    "House style.txt (known file)",
    "Lease.txt (known file)",
    // The file was changed after agents had read it, so they know the earlier text.
    "Prices.txt",
    "Prices.txt (document)",
  ]);
});

test("subfolders list only files, and a search also finds documents by name", () => {
  expect(describe(entriesOf(listing, documents, "newest")).filter((name) => name.endsWith("(document)"))).toEqual([]);
  expect(describe(entriesOf({ folders: [] }, documents, "name", "TXT else"))).toEqual([
    "From elsewhere.txt (document)",
  ]);
});
