import { decodeEntities } from "../../components/decoding";

export interface PageChange {
  address: string;
  /** Lines that were removed and added. Both are empty if only the order has changed. */
  removed: string[];
  added: string[];
  /** "first" if there was nothing to compare with, otherwise why the page could not be read. */
  note?: string;
}

const changedPattern = / changed since the last check:$/;
const firstCheckPattern =
  /^(.+?): first check by the app \(no earlier copy to compare\)\.(?: \[PAGE NOT AVAILABLE: (.*)\])?$/;

/** Parses the report that an agent has received on watched pages. */
export function parseChanges(report: string): PageChange[] {
  const pages: PageChange[] = [];
  for (const line of report.split("\n")) {
    const firstCheck = firstCheckPattern.exec(line);
    const page = pages.at(-1);
    if (firstCheck) pages.push({ address: firstCheck[1]!, removed: [], added: [], note: firstCheck[2] ?? "first" });
    else if (changedPattern.test(line))
      pages.push({ address: line.replace(changedPattern, ""), removed: [], added: [] });
    else if (page && line.startsWith("+ ")) page.added.push(decodeEntities(line.slice(2)));
    else if (page && line.startsWith("- ")) page.removed.push(decodeEntities(line.slice(2)));
  }
  return pages;
}
