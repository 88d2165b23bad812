import { randomUUID } from "node:crypto";
import react from "@vitejs/plugin-react";
import { defineConfig, type Plugin } from "vitest/config";
import { faceFiles } from "./vite.faces.ts";
import { phonePage } from "./vite.phone.ts";
import { languageModules } from "./vite.texts.ts";
import product from "./package.json" with { type: "json" };
import projectIcons from "./src/components/projectIcons.json" with { type: "json" };

// Every supported web view reads woff2. The older format would double the size of the fonts.
const modernFontsOnly: Plugin = {
  name: "modern-fonts-only",
  enforce: "pre",
  transform(code, id) {
    if (!id.includes("@fontsource") || !id.endsWith(".css")) return;
    return { code: code.replace(/, url\([^)]*\.woff\) format\('woff'\)/g, ""), map: null };
  },
};

const buildRecord: Plugin = {
  name: "build-record",
  apply: "build",
  generateBundle() {
    const source = JSON.stringify({ id: randomUUID(), version: product.version });
    this.emitFile({ type: "asset", fileName: "build-info.json", source });
    this.emitFile({ type: "asset", fileName: "project-icons/manifest.json", source: JSON.stringify(projectIcons) });
  },
};

export default defineConfig({
  plugins: [modernFontsOnly, languageModules, react(), buildRecord, faceFiles, phonePage],
  build: {
    target: "safari16.4",
    // The Content-Security-Policy allows fonts from files only, so none may be inlined into the style sheet.
    assetsInlineLimit: 0,
    modulePreload: { polyfill: false },
    reportCompressedSize: true,
    license: { fileName: "licenses.md" },
  },
  test: {
    css: { modules: { classNameStrategy: "non-scoped" } },
    // Longer than the timeouts of a test's steps, so that the report names the step that failed.
    testTimeout: 600_000,
    hookTimeout: 600_000,
    projects: [
      {
        extends: true,
        // Tests that need a DOM say so in their first line, since creating one takes longer than most tests.
        test: { name: "units", pool: "threads", include: ["src/**/*.test.{ts,tsx}", "test/*.test.ts"] },
      },
      {
        extends: true,
        test: {
          name: "flows",
          include: ["test/flows/*.test.ts"],
          globalSetup: "test/flows/build.ts",
          expect: { poll: { timeout: 60_000 } },
        },
      },
    ],
  },
});
