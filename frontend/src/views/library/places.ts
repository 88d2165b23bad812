import { go } from "../../frame/place";
import type { Kind } from "./draft";
import type { Copy } from "./media";

/** Returns a value that the page has stored on this computer, otherwise an empty string. */
export const remembered = (name: string): string => {
  try {
    return localStorage.getItem(`tavrel:library:${name}`) ?? "";
  } catch {
    return "";
  }
};
export const remember = (name: string, value: string) => {
  try {
    localStorage.setItem(`tavrel:library:${name}`, value);
  } catch {
    // Without storage, the defaults apply the next time.
  }
};

export const openAll = () => go("promotion", "library");
export const openEditor = (kind: Kind, ids: readonly string[]) => go("promotion", "library", kind, ...ids);

/** Opens a photo or video in the editor, also from other pages. */
export function openCopy({ id, type, projectId }: Copy) {
  remember("project", projectId);
  openEditor(type === "video" ? "video" : "photos", [id]);
}
