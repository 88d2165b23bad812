import { go } from "../../frame/place";
import type { Kind } from "./draft";
import type { Copy } from "./media";

/** What this computer remembers of the page. */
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
    // The next start begins with what is usual.
  }
};

export const openAll = () => go("promotion", "library");
export const openEditor = (kind: Kind, ids: readonly string[]) => go("promotion", "library", kind, ...ids);

/** Opens a photo or video by itself, also from elsewhere. */
export function openCopy({ id, type, projectId }: Copy) {
  remember("project", projectId);
  openEditor(type === "video" ? "video" : "photos", [id]);
}
