/** Texts and guide of each language, each in a module of its own. */
declare module "languages" {
  type Each<Part> = Record<import(".").Language, () => Promise<{ default: Part }>>;
  export const texts: Each<import(".").Translations>;
  export const guides: Each<import("../views/help/guide").Guide>;
}
