import { createHash, createPrivateKey, generateKeyPairSync, sign } from "node:crypto";
import { readFileSync } from "node:fs";
import { fileURLToPath } from "node:url";
import { type Plugin, type Rolldown, build } from "vite";
import messages from "./src/phone/messages.json" with { type: "json" };
import { failureLanguages, failureFiles, readFailures, readTexts, textFiles, textLanguages } from "./vite.texts.ts";

// Builds the page for phones: a single file, which the program and a relay serve unchanged.

const source = (name: string) => fileURLToPath(new URL(`src/${name}`, import.meta.url));

const textsPlaceholder = "__WORDS__";

/**
 * Embeds all languages in the page. Their texts are inserted after bundling, when it is known which ones the page uses.
 */
const embeddedLanguages: Plugin = {
  name: "words",
  resolveId: (id) => (id === "languages" ? "\0languages" : undefined),
  load(id) {
    if (id !== "\0languages") return;
    return `const { languages, translated, rows, failures } = JSON.parse(${textsPlaceholder});
      const column = (rows, at) =>
        Object.fromEntries(Object.entries(rows).map(([key, row]) => [key, row[at]]));
      const loader = (code, at) => async () => ({
        default: { texts: column(rows, translated.indexOf(code)), failures: column(failures, at) },
      });
      export const texts = Object.fromEntries(languages.map((code, at) => [code, loader(code, at)]));`;
  },
};

/**
 * Returns the back end's messages that can reach phones, with their translations. The thousand messages for the window
 * would double the size of the page. Problems of posts are included, since they are shown wherever a post is approved.
 */
function phoneFailures() {
  const own = { ...readFailures(source("views/posts/failures.json")), ...readFailures(source("phone/failures.json")) };
  const known = { ...Object.assign({}, ...failureFiles().map(readFailures)), ...own } as typeof own;
  const wordsFor = (sentence: string): string[] => {
    const row = known[sentence];
    if (!row) throw new Error(`No words for "${sentence}", which src/phone/messages.json names`);
    return typeof row === "string" ? wordsFor(row) : row;
  };
  return Object.fromEntries([...Object.keys(own), ...messages].map((sentence) => [sentence, wordsFor(sentence)]));
}

function textsUsedIn(code: string): string {
  const isUsed = (english: string) => ['"', "'", "`"].some((quote) => code.includes(quote + english + quote));
  const known = Object.entries(Object.assign({}, ...textFiles().map(readTexts)) as ReturnType<typeof readTexts>);
  const rows = known.filter(([english]) => isUsed(english) || isUsed(JSON.stringify(english).slice(1, -1)));
  return JSON.stringify({
    languages: failureLanguages,
    translated: textLanguages,
    rows: Object.fromEntries(rows),
    failures: phoneFailures(),
  });
}

/** Refers to the window's font files, which are served beside the page. */
const fonts: Plugin = {
  name: "fonts",
  enforce: "pre",
  transform(code, id) {
    if (!id.includes("@fontsource") || !id.endsWith(".css")) return;
    const latin = code
      .split("/* ")
      .filter((face) => /-latin-/.test(face))
      .join("/* ");
    return {
      code: `/* ${latin}`
        .replace(/url\(\.\/files\/([^)]*)\)/g, "url(/font/$1)")
        .replace(/, url\([^)]*\.woff\) format\('woff'\)/g, ""),
      map: null,
    };
  },
};

/**
 * Escapes character sequences that would end the script, or change the hash by which the Content-Security-Policy knows
 * it.
 */
const escapeScript = (code: string) => code.replace(/<(?=\/?script|!--)/gi, "\\x3c");

/**
 * Returns a signed hash of the page, by which a relay recognizes genuine pages. Releases are signed with the key in the
 * file TAVREL_PAGE_KEY, other builds with a random one.
 */
function signatures(page: string): string {
  const list = `tavrel-phone-pages-v1\n${createHash("sha256").update(page).digest("hex")}`;
  const file = process.env.TAVREL_PAGE_KEY;
  const key = file
    ? createPrivateKey(readFileSync(file))
    : generateKeyPairSync("ec", { namedCurve: "P-256" }).privateKey;
  return JSON.stringify({ v: 1, list, sig: sign("sha256", Buffer.from(list), key).toString("base64") }, null, 1);
}

/** Replaces React with Preact, since React would be nearly half of the page. */
const preactAliases = {
  "react-dom/client": "preact/compat/client",
  "react-dom": "preact/compat",
  "react/jsx-runtime": "preact/jsx-runtime",
  react: "preact/compat",
};

/** Bundles the page. Returns a function that gives the text of the output files with this name ending. */
async function buildPhone(): Promise<(ending: string) => string> {
  const [made] = (await build({
    configFile: false,
    logLevel: "error",
    publicDir: false,
    plugins: [embeddedLanguages, fonts],
    resolve: { alias: preactAliases },
    oxc: { jsx: { development: false } }, // also when a test builds it
    build: {
      write: false,
      target: "safari16.4",
      cssCodeSplit: false,
      modulePreload: false,
      license: { fileName: "licenses.md" },
      lib: { entry: source("phone/main.tsx"), formats: ["iife"], name: "Tavrel", cssFileName: "page" },
    },
  })) as Rolldown.RolldownOutput[];
  return (ending) =>
    made!.output
      .filter(({ fileName }) => fileName.endsWith(ending))
      .map((file) => (file.type === "chunk" ? file.code : String(file.source)))
      .join("\n");
}

/** Returns the complete page as phones receive it. */
function makePage(text: (ending: string) => string): string {
  const code = text(".js");
  const script = code.replace(textsPlaceholder, () => JSON.stringify(textsUsedIn(code)));
  return readFileSync(source("phone/page.html"), "utf8")
    .replace("<!--style-->", () => `<style>${text(".css")}</style>`)
    .replace("<!--script-->", () => `<script>${escapeScript(script)}</script>`);
}

export const phonePage: Plugin = {
  name: "phone-page",
  apply: "build",
  async generateBundle() {
    const text = await buildPhone();
    const page = makePage(text);
    this.emitFile({ type: "asset", fileName: "phone/page.html", source: page });
    this.emitFile({ type: "asset", fileName: "phone/page-signatures.json", source: signatures(page) });
    this.emitFile({ type: "asset", fileName: "phone/licenses.md", source: text("licenses.md") });
  },
};
