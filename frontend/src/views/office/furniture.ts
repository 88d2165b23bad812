import {
  BoxGeometry,
  CanvasTexture,
  CapsuleGeometry,
  type ColorRepresentation,
  CylinderGeometry,
  ExtrudeGeometry,
  Group,
  IcosahedronGeometry,
  Mesh,
  MeshBasicMaterial,
  MeshLambertMaterial,
  PlaneGeometry,
  SRGBColorSpace,
  Shape,
  ShapeGeometry,
  type Texture,
} from "three";
import { RoundedBoxGeometry } from "three/addons/geometries/RoundedBoxGeometry.js";

export interface Palette {
  floor: string;
  wall: string;
  sky: string;
  wood: string;
  woodDeep: string;
  dark: string;
  green: string;
  you: string;
  agent: string;
}

type Position = [x: number, y: number, z: number];

const materials = new Map<ColorRepresentation, MeshLambertMaterial>();
const material = (color: ColorRepresentation) => {
  const known = materials.get(color) ?? new MeshLambertMaterial({ color: color });
  materials.set(color, known);
  return known;
};

export function placeAt<Thing extends Mesh | Group>(thing: Thing, [x, y, z]: Position): Thing {
  thing.position.set(x, y, z);
  return thing;
}

export const block = (size: Position, color: ColorRepresentation, position: Position, radius = 0.04) =>
  placeAt(
    new Mesh(radius ? new RoundedBoxGeometry(...size, 2, radius) : new BoxGeometry(...size), material(color)),
    position,
  );

const ball = (radius: number, color: ColorRepresentation, position: Position) =>
  placeAt(new Mesh(new IcosahedronGeometry(radius, 2), material(color)), position);

const tube = (top: number, bottom: number, height: number, color: ColorRepresentation, position: Position) =>
  placeAt(new Mesh(new CylinderGeometry(top, bottom, height, 20), material(color)), position);

function createGroup(...things: (Mesh | Group)[]) {
  const group = new Group();
  group.add(...things);
  return group;
}

let shadowTexture: Texture | undefined;

/** Soft shadow below an object. Real shadows would double the rendering work. */
export function softShadow(width: number, depth: number, position: Position) {
  if (!shadowTexture) {
    const canvas = Object.assign(document.createElement("canvas"), { width: 64, height: 64 });
    const pen = canvas.getContext("2d")!;
    const glow = pen.createRadialGradient(32, 32, 4, 32, 32, 32);
    glow.addColorStop(0, "rgb(10 25 35 / 0.32)");
    glow.addColorStop(1, "rgb(10 25 35 / 0)");
    pen.fillStyle = glow;
    pen.fillRect(0, 0, 64, 64);
    shadowTexture = new CanvasTexture(canvas);
  }
  const spot = new Mesh(
    new PlaneGeometry(width, depth),
    new MeshBasicMaterial({ map: shadowTexture, transparent: true, depthWrite: false }),
  );
  spot.rotation.x = -Math.PI / 2;
  return placeAt(spot, position);
}

export const plant = ({ green, wall }: Palette, size = 1) => {
  const leaves: Position[] = [
    [0, 0.62, 0],
    [0.17, 0.48, 0.08],
    [-0.16, 0.5, 0.05],
    [0.02, 0.46, -0.16],
    [0.05, 0.4, 0.18],
  ];
  const pot = createGroup(
    tube(0.2, 0.15, 0.3, wall, [0, 0.15, 0]),
    ...leaves.map((position, index) => ball(0.2 - index * 0.012, green, position)),
  );
  pot.scale.setScalar(size);
  return pot;
};

const mug = ({ you }: Palette) => tube(0.07, 0.06, 0.15, you, [0, 0.075, 0]);

const books = ({ you, agent, wall }: Palette) =>
  createGroup(
    block([0.42, 0.08, 0.3], you, [0, 0.04, 0], 0.015),
    block([0.38, 0.07, 0.28], wall, [0.02, 0.115, 0], 0.015),
    block([0.36, 0.08, 0.26], agent, [-0.02, 0.19, 0], 0.015),
  );

const lamp = ({ dark, agent }: Palette) =>
  createGroup(
    tube(0.13, 0.14, 0.04, dark, [0, 0.02, 0]),
    tube(0.02, 0.02, 0.5, dark, [0, 0.27, 0]),
    tube(0.08, 0.17, 0.18, agent, [0, 0.56, 0]),
  );

const placeGroup = (thing: Mesh | Group, position: Position) => placeAt(createGroup(thing), position);

/** Objects on the desks, so that no desk looks like the one beside it. */
const deskObjects = [
  (palette: Palette) => [placeGroup(lamp(palette), [-0.8, 0, 0.05]), placeGroup(mug(palette), [0.72, 0, 0.2])],
  (palette: Palette) => [placeGroup(plant(palette, 0.55), [0.8, 0, 0]), placeGroup(mug(palette), [-0.7, 0, 0.25])],
  (palette: Palette) => [placeGroup(books(palette), [0.72, 0, 0.05])],
  (palette: Palette) => [placeGroup(plant(palette, 0.5), [-0.82, 0, 0.05]), placeGroup(books(palette), [0.72, 0, 0.1])],
];
const deskHeight = 0.92;

export function desk(palette: Palette, number: number) {
  const { wood, woodDeep } = palette;
  const table = createGroup(
    softShadow(3, 2.1, [0, 0.015, 0.1]),
    block([2.3, 0.1, 1], wood, [0, deskHeight, 0]),
    block([0.1, deskHeight, 0.86], woodDeep, [-1.02, deskHeight / 2, 0]),
    block([0.1, deskHeight, 0.86], woodDeep, [1.02, deskHeight / 2, 0]),
    block([2, 0.5, 0.06], woodDeep, [0, 0.62, 0.3]),
  );
  const things = createGroup(...deskObjects[number % deskObjects.length]!(palette));
  table.add(placeAt(things, [0, deskHeight + 0.05, 0]));
  return table;
}

/** A laptop, seen from behind. It is open and lit while its owner works, otherwise closed. */
export function laptop({ dark, agent }: Palette, isOpen: boolean) {
  const top = deskHeight + 0.05;
  if (!isOpen) return createGroup(block([0.66, 0.05, 0.46], dark, [0, top + 0.03, 0.02], 0.02));
  const lid = createGroup(block([0.66, 0.44, 0.035], dark, [0, 0.22, 0], 0.015), ball(0.035, agent, [0, 0.22, 0.02]));
  lid.rotation.x = 0.2;
  return createGroup(
    block([0.66, 0.035, 0.44], dark, [0, top + 0.02, -0.06], 0.015),
    placeAt(lid, [0, top + 0.02, 0.16]),
  );
}

const tile = (size: number, radius: number) => {
  const half = size / 2;
  const shape = new Shape();
  shape.moveTo(-half + radius, -half);
  for (const [x, y, startX, startY] of [
    [half, -half, half - radius, -half],
    [half, half, half, half - radius],
    [-half, half, -half + radius, half],
    [-half, -half, -half, -half + radius],
  ] as const) {
    shape.lineTo(startX, startY);
    shape.quadraticCurveTo(
      x,
      y,
      x === startX ? x - Math.sign(x) * radius : x,
      y === startY ? y - Math.sign(y) * radius : y,
    );
  }
  return shape;
};

const headSize = 1.28;

function portrait(texture: Texture) {
  const surface = new ShapeGeometry(tile(headSize, 0.37), 8);
  const spots = surface.attributes.position!;
  const map = surface.attributes.uv!;
  for (let index = 0; index < spots.count; index++)
    map.setXY(index, spots.getX(index) / headSize + 0.5, spots.getY(index) / headSize + 0.5);
  return new Mesh(surface, new MeshBasicMaterial({ map: texture }));
}

export interface Figure {
  whole: Group;
  /** Moves the figure to its pose after this many seconds of work. */
  work: (seconds: number) => void;
}

/** A figure with a portrait as its head. */
export function figure(texture: Texture, color: string, turn: number): Figure {
  texture.colorSpace = SRGBColorSpace;
  const back = new Mesh(
    new ExtrudeGeometry(tile(headSize, 0.37), { depth: 0.14, bevelEnabled: false }),
    material(color),
  );
  const head = placeAt(createGroup(placeAt(back, [0, 0, -0.15]), portrait(texture)), [0, 2.05, 0]);
  head.rotation.y = turn;
  const body = placeAt(new Mesh(new CapsuleGeometry(0.36, 0.42, 6, 18), material(color)), [0, 1.05, 0]);
  const arms = [-1, 1].map((side) => {
    const arm = placeAt(new Mesh(new CapsuleGeometry(0.095, 0.42, 4, 10), material(color)), [side * 0.34, 1.14, 0.28]);
    arm.rotation.set(1.2, 0, side * 0.5);
    return arm;
  });
  return {
    whole: createGroup(body, ...arms, head),
    work: (seconds) => {
      head.position.y = 2.05 + 0.025 * Math.sin(seconds * 3);
      head.rotation.z = 0.035 * Math.sin(seconds * 1.5);
      arms.forEach((arm, index) => (arm.position.y = 1.14 + 0.03 * Math.sin(seconds * 11 + index * 2.4)));
    },
  };
}

export const chair = ({ dark }: Palette) =>
  createGroup(
    block([0.9, 0.12, 0.8], dark, [0, 0.58, 0], 0.05),
    block([0.9, 0.95, 0.12], dark, [0, 1.05, -0.46], 0.05),
    tube(0.05, 0.05, 0.5, dark, [0, 0.3, 0]),
    tube(0.36, 0.4, 0.06, dark, [0, 0.04, 0]),
  );

/** Sign above an agent that waits for the user. */
export const question = ({ agent, dark }: Palette, turn: number) => {
  const bubble = createGroup(
    ball(0.27, agent, [0, 0, 0]),
    block([0.07, 0.2, 0.05], dark, [0, 0.05, 0.27], 0.02),
    ball(0.045, dark, [0, -0.13, 0.26]),
  );
  bubble.rotation.set(-0.5, turn, 0, "YXZ");
  return bubble;
};

/** A floor with two walls, like an open box. */
export function walls(palette: Palette, width: number, depth: number) {
  const { floor, wall, woodDeep, sky } = palette;
  const height = 2.7;
  const room = createGroup(
    block([width + 0.3, 0.3, depth + 0.3], woodDeep, [-0.15, -0.16, -0.15], 0.08),
    block([width, 0.02, depth], floor, [0, 0, 0], 0),
    block([width + 0.3, height, 0.3], wall, [-0.15, height / 2, -depth / 2 - 0.15], 0.06),
    block([0.3, height, depth], wall, [-width / 2 - 0.15, height / 2, 0], 0.06),
  );
  const windows = Math.max(1, Math.floor(width / 4.5));
  for (let index = 0; index < windows; index++) {
    const x = ((index + 0.5) / windows - 0.5) * width;
    room.add(
      block([2.1, 1.35, 0.08], woodDeep, [x, 1.65, -depth / 2 + 0.02], 0.03),
      placeAt(new Mesh(new PlaneGeometry(1.9, 1.15), new MeshBasicMaterial({ color: sky })), [
        x,
        1.65,
        -depth / 2 + 0.065,
      ]),
      block([0.06, 1.2, 0.05], woodDeep, [x, 1.65, -depth / 2 + 0.08], 0),
    );
  }
  return room;
}
