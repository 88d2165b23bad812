import { CanvasTexture, type Texture } from "three";
import { isPicture } from "../../parts/Avatar";
import { faceFile } from "../../parts/faces";

const size = 256;
const known = new Map<string, Promise<Texture>>();

async function paint(face: string | undefined): Promise<Texture> {
  const picture = new Image();
  const drawing = faceFile(face, false).replace("<svg ", `<svg width="${size}" height="${size}" `);
  picture.src = face && isPicture(face) ? face : `data:image/svg+xml,${encodeURIComponent(drawing)}`;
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
  const portrait = known.get(name) ?? paint(face);
  known.set(name, portrait);
  return portrait;
}
