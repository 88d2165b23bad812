import { readFileSync, readdirSync } from "node:fs";
import type { Plugin } from "vite";
import { personas } from "./src/components/faces/catalogue.ts";
import { faceFile } from "./src/components/faces/index.ts";
import list from "./src/components/faces/personas.json" with { type: "json" };

const pictures = new URL("src/components/faces/pictures/", import.meta.url);

/** Returns the faces that can be chosen outside the window. Its readers rely on these members. */
export const personaList = () =>
  list.map(({ id, name, family, description }, at) => ({
    id,
    name,
    family,
    description,
    accent: personas[id]![0],
    motion: "Pohupuje se a mrká.",
    // The first twelve are older than the revisions.
    ...(at >= 12 && { detailRevision: at < 60 ? "individual-2026-11-04" : "individual-2026-11-11" }),
    static: `${id}-static.svg`,
    animated: `${id}-animated.svg`,
  }));

/** Writes the faces as files for clients such as phones. The window draws them itself. */
export const faceFiles: Plugin = {
  name: "face-files",
  apply: "build",
  generateBundle() {
    const emit = (name: string, source: string | Uint8Array) => this.emitFile({ type: "asset", name, source });
    for (const id of Object.keys(personas)) {
      emit(`${id}-static.svg`, faceFile(`v3-${id}`, false));
      emit(`${id}-animated.svg`, faceFile(`v3-${id}`, true));
    }
    for (const name of readdirSync(pictures)) emit(name, readFileSync(new URL(name, pictures)));
    this.emitFile({ type: "asset", fileName: "personas.json", source: JSON.stringify(personaList()) });
  },
};
