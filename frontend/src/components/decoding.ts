const entity = /&(?:#\d+|#x[\da-f]+|\w+);/gi;

/** Decodes HTML entities such as `&rsquo;`, which texts from the web contain. */
export const decodeEntities = (text: string) =>
  text.includes("&")
    ? text.replace(entity, (found) => new DOMParser().parseFromString(found, "text/html").body.textContent ?? found)
    : text;

/** Decodes a URL path. Returns it unchanged if it contains a literal percent sign. */
export function decodePath(path: string) {
  try {
    return decodeURIComponent(path);
  } catch {
    return path;
  }
}
