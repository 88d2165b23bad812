import { decode } from "../../parts/entities";

export interface PageChange {
  address: string;
  /** What was there before and what came, one line each; empty when only the order changed. */
  removed: string[];
  added: string[];
  /** Nothing to compare with yet, or the page could not be read. */
  note?: string;
}

const changed = / changed since the last check:$/;
const first = /^(.+?): first check by the app \(no earlier copy to compare\)\.(?: \[PAGE NOT AVAILABLE: (.*)\])?$/;

/** Reads what Tavrel has told an agent about the pages that it watches. */
export function readChanges(report: string): PageChange[] {
  const pages: PageChange[] = [];
  for (const line of report.split("\n")) {
    const seen = first.exec(line);
    const page = pages.at(-1);
    if (seen) pages.push({ address: seen[1]!, removed: [], added: [], note: seen[2] ?? "first" });
    else if (changed.test(line)) pages.push({ address: line.replace(changed, ""), removed: [], added: [] });
    else if (page && line.startsWith("+ ")) page.added.push(decode(line.slice(2)));
    else if (page && line.startsWith("- ")) page.removed.push(decode(line.slice(2)));
  }
  return pages;
}
