import { isInAppWindow } from "./call";

/** Reads the pictures from the clipboard, since WebKitGTK doesn't include them in the files of a paste event. */
async function picturesOfClipboard(): Promise<Blob[]> {
  const items = await navigator.clipboard.read();
  const pictures = items.map((item) => {
    const type = item.types.find((type) => type.startsWith("image/"));
    return type ? item.getType(type) : undefined;
  });
  return (await Promise.all(pictures)).filter((picture) => picture !== undefined);
}

/** Returns the pictures of a paste event, undefined if it contains text. */
export function pastedPictures(data: DataTransfer): Promise<Blob[]> | undefined {
  const pictures = [...data.files].filter(({ type }) => type.startsWith("image/"));
  if (pictures.length > 0) return Promise.resolve(pictures);
  return isInAppWindow() && !data.getData("text/plain") ? picturesOfClipboard() : undefined;
}
