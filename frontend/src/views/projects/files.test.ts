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
const known = {
  own: [document("Lease.txt"), document("Prices.txt"), document("From elsewhere.txt")],
  shared: [document("House style.txt", { projectId: "" }), document("For all.txt", { projectId: "" })],
};
const told = (entries: Entry[]) =>
  entries.map((one) => one.name + (one.document ? (one.in ? " known" : " alone") : ""));

test("a project's folders and what agents know are one list", () => {
  expect(told(entriesOf(listing, known, "name", ""))).toEqual([
    "Invoices",
    "Plans",
    "From elsewhere.txt alone",
    "House style.txt known",
    "Lease.txt known",
    // The file was changed after agents had read it, so they know the earlier text.
    "Prices.txt",
    "Prices.txt alone",
  ]);
});

test("below the top only files are listed, and a search finds documents by their names", () => {
  expect(told(entriesOf(listing, known, "newest")).filter((name) => name.endsWith("alone"))).toEqual([]);
  expect(told(entriesOf({ folders: [] }, known, "name", "TXT else"))).toEqual(["From elsewhere.txt alone"]);
});
