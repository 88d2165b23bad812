import { expect, test } from "vitest";
import { readDiff } from "./diff";

const text = `diff --git a/notes/a b.txt b/notes/a b.txt
index 1..2 100644
--- a/notes/a b.txt
+++ b/notes/a b.txt
@@ -3,3 +3,3 @@ part
 same
--- old
+++ new
 end
\\ No newline at end of file
diff --git a/old.ts b/new.ts
similarity index 100%
rename from old.ts
rename to new.ts
diff --git a/gone.png b/gone.png
deleted file mode 100644
Binary files a/gone.png and /dev/null differ
`;

test("changed, moved and deleted files are recognized, also with lines that look like headers", () => {
  const [changed, moved, gone] = readDiff(text);
  expect(changed).toMatchObject({ path: "notes/a b.txt", added: 1, removed: 1 });
  expect(changed!.lines.map(({ kind, text, before, after }) => [kind, text, before, after])).toEqual([
    ["gap", "part", undefined, undefined],
    ["same", "same", 3, 3],
    ["removed", "-- old", 4, undefined],
    ["added", "++ new", undefined, 4],
    ["same", "end", 5, 5],
  ]);
  expect(moved).toMatchObject({ change: "moved", from: "old.ts", path: "new.ts" });
  expect(gone).toMatchObject({ path: "gone.png", change: "removed", binary: true });
});

test("a truncated diff lists the missing files, and its end mark is not a line of a file", () => {
  const cut = `diff --git a/lock b/lock\n--- a/lock\n+++ b/lock\n@@ -1,9 +1,9 @@\n-old\n… diff truncated …\n`;
  const changes = ["lock", "src/logger.js"].map((path) => ({ status: "M", path }));
  const files = readDiff(cut, changes);
  expect(files).toMatchObject([
    { path: "lock", cut: true, lines: [{ kind: "removed", text: "old" }] },
    { path: "src/logger.js", cut: true, lines: [] },
  ]);
});
