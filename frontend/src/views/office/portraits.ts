import { CanvasTexture, type Texture } from "three";
import { isPictureUrl } from "../../components/Avatar";
import { faceFile } from "../../components/faces";

const size = 256;
const portraits = new Map<string, Promise<Texture>>();

async function renderPortrait(face: string | undefined): Promise<Texture> {
  const picture = new Image();
  const drawing = faceFile(face, false).replace("<svg ", `<svg width="${size}" height="${size}" `);
  picture.src = face && isPictureUrl(face) ? face : `data:image/svg+xml,${encodeURIComponent(drawing)}`;
  const canvas = Object.assign(document.createElement("canvas"), { width: size, height: size });
  // If a picture can't be decoded, only its own figure has no face.
  await picture.decode().then(
    () => {
      const scale = size / Math.min(picture.width, picture.height);
      const [width, height] = [picture.width * scale, picture.height * scale];
      canvas.getContext("2d")!.drawImage(picture, (size - width) / 2, (size - height) / 2, width, height);
    },
    () => undefined,
  );
  return new CanvasTexture(canvas);
}

/** Returns the face of an agent's figure as a texture. */
export function portraitOf(face: string | undefined): Promise<Texture> {
  const name = face ?? "";
  const portrait = portraits.get(name) ?? renderPortrait(face);
  portraits.set(name, portrait);
  return portrait;
}
