import { navigate } from "../../frame/route";
import type { Kind } from "./draft";
import type { LibraryCopy } from "./media";

/** Returns a value that the page has stored on this computer, otherwise an empty string. */
export const readStored = (name: string): string => {
  try {
    return localStorage.getItem(`tavrel:library:${name}`) ?? "";
  } catch {
    return "";
  }
};
export const writeStored = (name: string, value: string) => {
  try {
    localStorage.setItem(`tavrel:library:${name}`, value);
  } catch {
    // Without storage, the defaults apply the next time.
  }
};

export const openLibrary = () => navigate("promotion", "library");
export const openEditor = (kind: Kind, ids: readonly string[]) => navigate("promotion", "library", kind, ...ids);

/** Opens a photo or video in the editor, also from other pages. */
export function openCopy({ id, type, projectId }: LibraryCopy) {
  writeStored("project", projectId);
  openEditor(type === "video" ? "video" : "photos", [id]);
}
