const entity = /&(?:#\d+|#x[\da-f]+|\w+);/gi;

/** Texts from the web keep signs such as `&rsquo;`; people read the sign itself. */
export const decode = (text: string) =>
  text.includes("&")
    ? text.replace(entity, (found) => new DOMParser().parseFromString(found, "text/html").body.textContent ?? found)
    : text;

/** A name with a bare percent sign is taken as it is written. */
export function decodePath(path: string) {
  try {
    return decodeURIComponent(path);
  } catch {
    return path;
  }
}
