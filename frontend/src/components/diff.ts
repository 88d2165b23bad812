export interface DiffLine {
  kind: "same" | "added" | "removed" | "gap";
  text: string;
  before?: number;
  after?: number;
}

export interface FileDiff {
  path: string;
  /** The previous path of a moved file. */
  from?: string;
  change: "changed" | "added" | "removed" | "moved";
  binary: boolean;
  added: number;
  removed: number;
  lines: DiffLine[];
  /** The diff was too long: `lines` is incomplete or empty. */
  cut?: boolean;
}

const hunk = /^@@ -(\d+)(?:,(\d+))? \+(\d+)(?:,(\d+))? @@ ?(.*)$/;
const unquote = (name: string) => (name.startsWith('"') ? name.slice(1, -1).replace(/\\(["\\])/g, "$1") : name);
const bare = (name: string) => unquote(name.replace(/\t.*$/, "")).replace(/^[ab]\//, "");

/** Creates a diff for replaced text whose line numbers are unknown. */
export function diffReplacement(path: string, before: string, after: string): FileDiff {
  const old = before === "" ? [] : before.split("\n");
  const now = after === "" ? [] : after.split("\n");
  const shorter = Math.min(old.length, now.length);
  let start = 0;
  while (start < shorter && old[start] === now[start]) start++;
  let end = 0;
  while (end < shorter - start && old.at(-1 - end) === now.at(-1 - end)) end++;
  const removed = old.slice(start, old.length - end);
  const added = now.slice(start, now.length - end);
  const lines = (kind: DiffLine["kind"], texts: string[]) => texts.map((text) => ({ kind, text }));
  return {
    path,
    change: "changed",
    binary: false,
    added: added.length,
    removed: removed.length,
    lines: [
      ...lines("same", old.slice(0, start)),
      ...lines("removed", removed),
      ...lines("added", added),
      ...lines("same", old.slice(old.length - end)),
    ],
  };
}

/** Ends a diff that the back end has truncated. */
const cutMark = "\n… diff truncated …\n";

const changeOf = (status: string) => (status === "A" ? "added" : status === "D" ? "removed" : "changed");

/** Parses the output of `git diff`. Files missing from a truncated one are added from `changes`. */
export function readDiff(text: string, changes: { status: string; path: string }[] = []): FileDiff[] {
  if (!text.endsWith(cutMark)) return readCompleteDiff(text);
  const files = readCompleteDiff(text.slice(0, -cutMark.length));
  const last = files.pop();
  if (last && last.lines.length > 0) files.push({ ...last, cut: true });
  const shown = new Set(files.map(({ path }) => path));
  const missing = changes.filter(({ path }) => !shown.has(path));
  return [
    ...files,
    ...missing.map(({ status, path }): FileDiff => {
      return { path, change: changeOf(status), binary: false, added: 0, removed: 0, lines: [], cut: true };
    }),
  ];
}

function readCompleteDiff(text: string): FileDiff[] {
  const files: FileDiff[] = [];
  let file: FileDiff | undefined;
  let before = 0;
  let after = 0;
  let beforeLeft = 0;
  let afterLeft = 0;
  const start = (path: string) => {
    file = { path, change: "changed", binary: false, added: 0, removed: 0, lines: [] };
    files.push(file);
  };
  for (const line of text.split("\n")) {
    if (file && (beforeLeft > 0 || afterLeft > 0)) {
      const content = line.slice(1);
      if (line.startsWith("+")) {
        file.added++;
        afterLeft--;
        file.lines.push({ kind: "added", text: content, after: after++ });
      } else if (line.startsWith("-")) {
        file.removed++;
        beforeLeft--;
        file.lines.push({ kind: "removed", text: content, before: before++ });
      } else if (!line.startsWith("\\")) {
        beforeLeft--;
        afterLeft--;
        file.lines.push({ kind: "same", text: content, before: before++, after: after++ });
      }
      continue;
    }
    const range = hunk.exec(line);
    if (range && file) {
      before = Number(range[1]);
      beforeLeft = Number(range[2] ?? 1);
      after = Number(range[3]);
      afterLeft = Number(range[4] ?? 1);
      if (file.lines.length > 0 || before > 1) file.lines.push({ kind: "gap", text: range[5] ?? "" });
    } else if (line.startsWith("diff --git ")) start(bare(/ ("?b\/.*)$/.exec(line)?.[1] ?? line.slice(11)));
    else if (line.startsWith("--- ") && (!file || file.lines.length > 0)) start(bare(line.slice(4)));
    else if (!file) continue;
    else if (line.startsWith("+++ ") && line !== "+++ /dev/null") file.path = bare(line.slice(4));
    else if (line.startsWith("new file")) file.change = "added";
    else if (line.startsWith("deleted file")) file.change = "removed";
    else if (line.startsWith("rename from ")) Object.assign(file, { change: "moved", from: unquote(line.slice(12)) });
    else if (line.startsWith("rename to ")) file.path = unquote(line.slice(10));
    else if (line.startsWith("Binary files") || line.startsWith("GIT binary patch")) file.binary = true;
  }
  return files;
}
