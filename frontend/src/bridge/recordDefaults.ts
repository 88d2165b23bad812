/**
 * Members that the pages rely on, with default values, by kind of record. Settings are listed by the prefix of their
 * ids.
 */
const defaults: Record<string, object> = {
  accounts: { alias: "" },
  tasks: { prompt: "" },
  posts: { text: "", media: [] },
  schedule: { time: "", days: [] },
  workflow: { steps: [], schedule: { enabled: false, time: "", days: [] } },
  "workflow-run": { steps: [], outputs: [] },
};

/**
 * Adds missing members, so that a record that is damaged or older than this version doesn't break the page that shows
 * it.
 */
export function addDefaults<Row extends { id: string }>(kind: string, rows: Row[]): Row[] {
  for (const row of rows) {
    const members = defaults[kind === "settings" ? row.id.split(":", 1)[0]! : kind] ?? {};
    for (const [name, value] of Object.entries(members)) (row as Record<string, unknown>)[name] ??= value;
  }
  return rows;
}
