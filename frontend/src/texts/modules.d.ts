declare module "texts:*" {
  export const texts: import(".").Table;
  /** The back end's sentences in the words of this language. */
  export const failures: Record<string, string>;
}

declare module "guide:*" {
  const guide: import("../views/help/guide").Guide;
  export default guide;
}
