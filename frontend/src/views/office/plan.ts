import { Vector3 } from "three";

export const pitch = 0.62;
const sideYaw = 0.26;

export const widthOfDesk = 3.3;
/** Seen from the front, a row hides more of the next one. */
const depthOfDesk = (yaw: number) => (yaw === 0 ? 5.9 : 5.4);
const heightOfWall = 2.7;
const minScale = 44;
const maxScale = 92;

export interface Plan {
  /** Size of the picture in pixels. */
  width: number;
  height: number;
  /** Pixels per unit of the room. */
  scale: number;
  /** Angle from which the room is seen, in radians. 0 is the front. */
  yaw: number;
  room: { width: number; depth: number };
  /** The point in the middle of the picture. */
  center: Vector3;
  seatPosition: (index: number) => Vector3;
}

function measureRoom(people: number, columns: number, yaw: number) {
  const rows = Math.max(1, Math.ceil(people / columns));
  const width = columns * widthOfDesk + 1.8;
  const depth = rows * depthOfDesk(yaw);
  const ground = width * Math.sin(yaw) + depth * Math.cos(yaw);
  return {
    columns,
    rows,
    room: { width, depth },
    wide: width * Math.cos(yaw) + depth * Math.sin(yaw) + 1,
    high: ground * Math.sin(pitch) + heightOfWall * Math.cos(pitch) + 1,
  };
}

/**
 * Plans the room as large as it fits. If the agents became too small to recognize, the room is seen from the front and
 * is higher than the page.
 */
export function planRoom(people: number, width: number, height: number): Plan {
  const scaleOf = ({ wide, high }: ReturnType<typeof measureRoom>) => Math.min(maxScale, width / wide, height / high);
  const whole = Array.from({ length: Math.max(1, people) }, (_, index) => measureRoom(people, index + 1, sideYaw));
  const best = whole.reduce((one, other) => (scaleOf(other) > scaleOf(one) ? other : one));
  const isCrowded = scaleOf(best) < minScale;
  const maxColumns = Math.max(1, Math.floor((width / minScale - 2.8) / widthOfDesk));
  const chosen = isCrowded ? measureRoom(people, Math.min(maxColumns, people), 0) : best;
  const scale = isCrowded ? Math.min(maxScale, width / chosen.wide) : scaleOf(best);
  const yaw = isCrowded ? 0 : sideYaw;
  const { columns, rows } = chosen;
  return {
    width,
    height: Math.max(height, Math.ceil(chosen.high * scale)),
    scale,
    yaw,
    room: chosen.room,
    center: new Vector3(0, heightOfWall / 2, 0),
    seatPosition: (index) =>
      new Vector3(
        ((index % columns) - (columns - 1) / 2) * widthOfDesk,
        0,
        (Math.floor(index / columns) - (rows - 1) / 2) * depthOfDesk(yaw) + 0.7,
      ),
  };
}
