import {
  DirectionalLight,
  type Group,
  HemisphereLight,
  type Material,
  Mesh,
  MeshBasicMaterial,
  OrthographicCamera,
  PlaneGeometry,
  SRGBColorSpace,
  Scene,
  type Texture,
  TextureLoader,
  Vector3,
  WebGLRenderer,
} from "three";
import { accentOf } from "../../components/faces";
import { deep } from "../../components/faces/strokes";
import {
  type Figure,
  type Palette,
  placeAt,
  block,
  chair,
  desk,
  figure,
  laptop,
  plant,
  question,
  softShadow,
  walls,
} from "./furniture";
import { portraitOf } from "./portraits";
import { type Plan, pitch, planRoom, widthOfDesk } from "./plan";

export interface Seat {
  id: string;
  face: string | undefined;
  state: "working" | "waiting" | "free";
}

/** Position on the page for an agent's name. */
export interface Spot {
  left: number;
  top: number;
  width: number;
}

const token = (name: string) => getComputedStyle(document.documentElement).getPropertyValue(`--${name}`).trim();

function currentPalette(): Palette {
  const isDark = getComputedStyle(document.documentElement).colorScheme === "dark";
  return {
    floor: isDark ? "#4a4038" : "#ecd9bd",
    wall: isDark ? "#42534f" : token("pane"),
    sky: isDark ? "#27406b" : "#bfe3f5",
    wood: isDark ? "#a87f58" : "#d9a873",
    woodDeep: isDark ? "#7d5b3e" : "#bd8a58",
    dark: isDark ? "#222c35" : "#3b4956",
    green: "#5d9c6a",
    you: isDark ? "#2f8f83" : "#0d6b62",
    agent: token("agent"),
  };
}

interface AnimatedFigure {
  figure: Figure;
  position: Vector3;
}

/** Draws the room on a canvas. Redraws only what has changed, and nothing while the window is hidden. */
export class Room {
  readonly #renderer: WebGLRenderer;
  /**
   * Set without a graphics card. The page's canvas is then a 2D one, which gets only the changed parts: a WebGL canvas
   * would have to transfer the whole room for each frame.
   */
  readonly #copy: CanvasRenderingContext2D | undefined;
  readonly #camera = new OrthographicCamera();
  readonly #rate: number;
  #scene = new Scene();
  #plan: Plan = planRoom(1, 1, 1);
  #working: AnimatedFigure[] = [];
  #timer: ReturnType<typeof setTimeout> | undefined;
  #isClosed = false;
  #shown = 0;

  constructor(canvas: HTMLCanvasElement, hasGraphicsCard: boolean) {
    this.#rate = hasGraphicsCard ? 60 : 10;
    this.#copy = hasGraphicsCard ? undefined : canvas.getContext("2d")!;
    this.#renderer = new WebGLRenderer({
      canvas: hasGraphicsCard ? canvas : undefined,
      antialias: true,
      alpha: true,
      preserveDrawingBuffer: true,
    });
    this.#renderer.setPixelRatio(hasGraphicsCard ? Math.min(devicePixelRatio, 2) : 1);
    document.addEventListener("visibilitychange", this.#scheduleFrame);
  }

  /** Furnishes the room for these agents. Returns the height that it takes and the positions of their names. */
  async show(seats: Seat[], width: number, height: number): Promise<{ height: number; spots: Spot[] }> {
    const turn = ++this.#shown;
    const plan = planRoom(seats.length, width, height);
    const portraits = await Promise.all(seats.map(({ face }) => portraitOf(face)));
    if (this.#isClosed || turn !== this.#shown) return { height: plan.height, spots: [] };
    this.#plan = plan;
    this.#empty();
    this.#furnish(seats, portraits);
    if (this.#copy) Object.assign(this.#copy.canvas, { width: plan.width, height: plan.height });
    this.#aim();
    this.#draw();
    this.#scheduleFrame();
    return { height: plan.height, spots: seats.map((_, index) => this.#spotOf(index)) };
  }

  close() {
    this.#isClosed = true;
    document.removeEventListener("visibilitychange", this.#scheduleFrame);
    clearTimeout(this.#timer);
    this.#empty();
    this.#renderer.dispose();
    this.#renderer.forceContextLoss();
  }

  #furnish(seats: Seat[], portraits: Texture[]) {
    const palette = currentPalette();
    const { room } = this.#plan;
    const light = new DirectionalLight("#fff3dd", 2.1);
    light.position.set(5, 9, 6);
    this.#scene.add(new HemisphereLight("#ffffff", "#b8a890", 1.9), light, walls(palette, room.width, room.depth));
    this.#layRug();
    this.#decorate(palette);
    seats.forEach((seat, index) => this.#seat(palette, seat, index, portraits[index]!));
  }

  #seat(palette: Palette, { face, state }: Seat, index: number, portrait: Texture) {
    const { yaw, seatPosition } = this.#plan;
    const position = seatPosition(index);
    const somebody = figure(portrait, deep(accentOf(face), 0.22), yaw);
    const things: Group[] = [
      desk(palette, index),
      laptop(palette, state === "working"),
      placeAt(chair(palette), [0, 0, -0.95]),
      placeAt(somebody.whole, [0, 0, -0.85]),
    ];
    if (state === "waiting") things.push(placeAt(question(palette, yaw), [0.72, 2.75, -0.7]));
    for (const thing of things) {
      thing.position.add(position);
      this.#scene.add(thing);
    }
    if (state === "working") this.#working.push({ figure: somebody, position });
  }

  #decorate(palette: Palette) {
    const { width, depth } = this.#plan.room;
    const corners = [
      [-width / 2 + 0.6, 0, -depth / 2 + 0.6],
      [width / 2 - 0.6, 0, -depth / 2 + 0.6],
    ] as const;
    for (const [x, y, z] of corners)
      this.#scene.add(softShadow(1.5, 1.5, [x, 0.02, z]), placeAt(plant(palette, 1.7), [x, y, z]));
    this.#scene.add(
      block([0.1, 0.8, 1.2], palette.woodDeep, [-width / 2 + 0.04, 1.7, 0], 0.03),
      block([0.1, 0.64, 1.04], palette.agent, [-width / 2 + 0.06, 1.7, 0], 0.02),
    );
  }

  #layRug() {
    const { width, depth } = this.#plan.room;
    const size = Math.min(width, depth) - 1;
    const map = new TextureLoader().load("/office-assets/room-42-rug.svg", () => this.#isClosed || this.#draw());
    map.colorSpace = SRGBColorSpace;
    const rug = new Mesh(new PlaneGeometry(size, size), new MeshBasicMaterial({ map, transparent: true }));
    rug.rotation.x = -Math.PI / 2;
    this.#scene.add(placeAt(rug, [0, 0.012, 0]));
  }

  #aim() {
    const { scale, width, height, center, yaw } = this.#plan;
    this.#camera.rotation.set(-pitch, yaw, 0, "YXZ");
    const middle = new Vector3(0, 0, 40).applyEuler(this.#camera.rotation).add(center);
    this.#camera.position.copy(middle);
    this.#camera.left = -width / 2 / scale;
    this.#camera.right = width / 2 / scale;
    this.#camera.top = height / 2 / scale;
    this.#camera.bottom = -height / 2 / scale;
    this.#camera.near = 0.1;
    this.#camera.far = 120;
    this.#camera.updateProjectionMatrix();
    this.#camera.updateMatrixWorld();
  }

  #toPagePosition(place: Vector3): { x: number; y: number } {
    const { width, height } = this.#plan;
    const seen = place.clone().project(this.#camera);
    return { x: ((seen.x + 1) / 2) * width, y: ((1 - seen.y) / 2) * height };
  }

  #spotOf(index: number): Spot {
    const { x, y } = this.#toPagePosition(this.#plan.seatPosition(index).add(new Vector3(0, 0.9, 0.5)));
    return { left: x, top: y, width: widthOfDesk * this.#plan.scale * 0.86 };
  }

  #draw() {
    const { width, height } = this.#plan;
    this.#renderer.setSize(width, height, false);
    this.#drawPiece(0, 0, width, height);
  }

  /** Draws only the part of the picture in which a figure moves. */
  #drawAround({ position: place }: AnimatedFigure) {
    const { scale } = this.#plan;
    const { x, y } = this.#toPagePosition(place.clone().add(new Vector3(0, 1.75, -0.85)));
    const width = Math.ceil(1.62 * scale);
    const height = Math.ceil(1.95 * scale);
    if (this.#copy) this.#renderer.setSize(width, height, false);
    this.#drawPiece(Math.round(x - width / 2), Math.round(y - height / 2), width, height);
  }

  #drawPiece(left: number, top: number, width: number, height: number) {
    const whole = this.#plan;
    const [x, y] = this.#copy ? [0, 0] : [left, whole.height - top - height];
    this.#camera.setViewOffset(whole.width, whole.height, left, top, width, height);
    this.#renderer.setViewport(x, y, width, height);
    this.#renderer.setScissor(x, y, width, height);
    this.#renderer.setScissorTest(true);
    this.#renderer.render(this.#scene, this.#camera);
    this.#camera.clearViewOffset();
    this.#copy?.clearRect(left, top, width, height);
    this.#copy?.drawImage(this.#renderer.domElement, left, top);
  }

  readonly #scheduleFrame = () => {
    clearTimeout(this.#timer);
    const rests = this.#working.length === 0 || matchMedia("(prefers-reduced-motion: reduce)").matches;
    if (this.#isClosed || document.hidden || rests) return;
    this.#timer = setTimeout(() => requestAnimationFrame(this.#animate), 1000 / this.#rate - 8);
  };

  readonly #animate = (now: number) => {
    if (this.#isClosed) return;
    this.#working.forEach((one, index) => {
      one.figure.work(now / 1000 + index);
      this.#drawAround(one);
    });
    this.#scheduleFrame();
  };

  #empty() {
    this.#scene.traverse((thing) => {
      if (!(thing instanceof Mesh)) return;
      thing.geometry.dispose();
      (thing.material as Material).dispose();
    });
    this.#scene = new Scene();
    this.#working = [];
  }
}
