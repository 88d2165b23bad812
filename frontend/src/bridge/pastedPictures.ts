import { inWindow } from "./call";

/** WebKitGTK puts no picture among the files of a paste, but lets the page look at the clipboard itself. */
async function picturesOfClipboard(): Promise<Blob[]> {
  const items = await navigator.clipboard.read();
  const pictures = items.map((item) => {
    const type = item.types.find((type) => type.startsWith("image/"));
    return type ? item.getType(type) : undefined;
  });
  return (await Promise.all(pictures)).filter((picture) => picture !== undefined);
}

/** The pictures of a paste; nothing when it is text. */
export function pastedPictures(data: DataTransfer): Promise<Blob[]> | undefined {
  const pictures = [...data.files].filter(({ type }) => type.startsWith("image/"));
  if (pictures.length > 0) return Promise.resolve(pictures);
  return inWindow() && !data.getData("text/plain") ? picturesOfClipboard() : undefined;
}
