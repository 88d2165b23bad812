import { cpSync, existsSync, mkdtempSync, readdirSync, rmSync, statSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { build } from "vite";
import type { TestProject } from "vitest/node";

const changed = (path: string) => statSync(path).mtimeMs;

/** The program's build made `dist`. It is right while nothing that it was made from has changed since. */
function isFresh(): boolean {
  if (!existsSync("dist/build-info.json")) return false;
  const below = ["src", "public"].flatMap((folder) =>
    readdirSync(folder, { recursive: true, encoding: "utf8" }).map((path) => join(folder, path)),
  );
  const beside = readdirSync(".").filter((name) => name.includes("."));
  return [...below, ...beside].every((path) => changed(path) <= changed("dist/build-info.json"));
}

/** Gives the flows built pages of their own, so that a build meanwhile takes nothing away from them. */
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
