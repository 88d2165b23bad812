const entity = /&(?:#\d+|#x[\da-f]+|\w+);/gi;

/** Texts from the web keep signs such as `&rsquo;`; people read the sign itself. */
export const decode = (text: string) =>
  text.includes("&")
    ? text.replace(entity, (found) => new DOMParser().parseFromString(found, "text/html").body.textContent ?? found)
    : text;
