import { decodeEntities } from "../../components/decoding";

export interface PageChange {
  address: string;
  /** Lines that were removed and added. Both are empty if only the order has changed. */
  removed: string[];
  added: string[];
  /** "first" if there was nothing to compare with, otherwise why the page could not be read. */
  note?: string;
}

const changed = / changed since the last check:$/;
const first = /^(.+?): first check by the app \(no earlier copy to compare\)\.(?: \[PAGE NOT AVAILABLE: (.*)\])?$/;

/** Parses the report that an agent has received on watched pages. */
export function parseChanges(report: string): PageChange[] {
  const pages: PageChange[] = [];
  for (const line of report.split("\n")) {
    const seen = first.exec(line);
    const page = pages.at(-1);
    if (seen) pages.push({ address: seen[1]!, removed: [], added: [], note: seen[2] ?? "first" });
    else if (changed.test(line)) pages.push({ address: line.replace(changed, ""), removed: [], added: [] });
    else if (page && line.startsWith("+ ")) page.added.push(decodeEntities(line.slice(2)));
    else if (page && line.startsWith("- ")) page.removed.push(decodeEntities(line.slice(2)));
  }
  return pages;
}
