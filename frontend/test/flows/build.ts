import { cpSync, existsSync, mkdtempSync, readdirSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { build } from "vite";
import type { TestProject } from "vitest/node";

const changed = (path: string) => statSync(path).mtimeMs;

/** Whether `dist`, which the program's build has created, is newer than everything that it was made from. */
function isFresh(): boolean {
  if (!existsSync("dist/build-info.json")) return false;
  const sourceFiles = ["src", "public"].flatMap((folder) =>
    readdirSync(folder, { recursive: true, encoding: "utf8" }).map((path) => join(folder, path)),
  );
  const configFiles = readdirSync(".").filter((name) => name.includes("."));
  return [...sourceFiles, ...configFiles].every((path) => changed(path) <= changed("dist/build-info.json"));
}

/** Gives the flow tests their own copy of the built pages, so that another build can't remove them meanwhile. */
export default async function setup(project: TestProject) {
  const pages = mkdtempSync(join(tmpdir(), "tavrel-pages-"));
  if (isFresh()) cpSync("dist", pages, { recursive: true });
  else await build({ logLevel: "error", build: { outDir: pages, emptyOutDir: true } });
  project.provide("pages", pages);
  return () => rmSync(pages, { recursive: true, force: true });
}

declare module "vitest" {
  interface ProvidedContext {
    pages: string;
  }
}
