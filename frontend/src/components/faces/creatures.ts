import {
  box,
  deep,
  dot,
  faint,
  type Ground,
  ground,
  ink,
  light,
  line,
  mirrored,
  mix,
  moving,
  oval,
  path,
  turned,
} from "./strokes.ts";

/** Eyes, cheeks and mouth of faces that are not human. */
interface Features {
  y?: number;
  apart?: number;
  size?: number;
  color?: string;
  cheeks?: string;
  eyes?: "round" | "happy" | "sleepy" | "big";
  mouth?: "smile" | "laugh" | "cat" | "oh" | "none";
}

export function features({
  y = 130,
  apart = 30,
  size = 1,
  color = ink,
  cheeks = "#f47c62",
  eyes = "round",
  mouth = "smile",
}: Features = {}): string {
  const at = [128 - apart, 128 + apart];
  const drawn = {
    round: (x: number) => oval(x, y, 7.5 * size, 9.5 * size, color) + dot(x - 2.7, y - 4, 3 * size, "#fff"),
    big: (x: number) =>
      dot(x, y, 17 * size, "#fff") + dot(x, y, 10 * size, color) + dot(x - 4, y - 4, 4 * size, "#fff"),
    happy: (x: number) => line(`M${x - 10} ${y + 3}q10-13 20 0`, color, 5.5),
    sleepy: (x: number) => line(`M${x - 10} ${y}q10 9 20 0`, color, 5.5),
  }[eyes];
  const low = y + 22;
  const speaks = {
    smile: () => line(`M114 ${low - 2}q14 12 28 0`, color, 5),
    cat: () => line(`M128 ${low - 4}v3q-8 9-17 3M128 ${low - 1}q8 9 17 3`, color, 4.5),
    laugh: () =>
      path(`M112 ${low - 5}h32c0 13-7 20-16 20s-16-7-16-20Z`, "#8f3345") +
      path(`M119 ${low + 11}a10 7 0 0 1 18 0a16 16 0 0 1-18 0Z`, "#f7a0a6"),
    oh: () => oval(128, low + 3, 7, 8, "#8f3345"),
    none: () => "",
  }[mouth];
  return (
    moving("blink", ...at.map(drawn)) +
    at.map((x) => oval(x + (x < 128 ? -13 : 13), y + 19, 10, 6.5, cheeks, faint(0.5))).join("") +
    speaks()
  );
}

const faces = {
  round: "M128 54c46 0 78 32 78 76s-34 66-78 66-78-22-78-66 32-76 78-76Z",
  wide: "M128 62c52 0 88 30 88 72s-40 62-88 62-88-20-88-62 36-72 88-72Z",
  long: "M128 48c36 0 58 22 58 58 0 20-6 32-8 50-2 26-22 42-50 42s-48-16-50-42c-2-18-8-30-8-50 0-36 22-58 58-58Z",
  pointed: "M128 56c42 0 68 24 74 58 2 12 8 20 14 30-14 32-48 54-88 54s-74-22-88-54c6-10 12-18 14-30 6-34 32-58 74-58Z",
  pear: "M128 52c36 0 58 24 62 54 4 14 18 22 18 44 0 32-36 48-80 48s-80-16-80-48c0-22 14-30 18-44 4-30 26-54 62-54Z",
};

/** The left ear. The right one is its mirror image and is not animated. */
const ears = {
  none: () => "",
  cat: (c: string, inner: string) =>
    path("M58 112C46 76 50 42 58 32c6-6 38 12 56 34Z", c) + path("M68 92c-6-22-5-36-2-42 6 2 18 12 26 22Z", inner),
  bear: (c: string, inner: string) => dot(70, 68, 29, c) + dot(70, 68, 15, inner),
  mouse: (c: string, inner: string) => dot(58, 72, 43, c) + dot(58, 74, 28, inner),
  rabbit: (c: string, inner: string) =>
    path("M72 96C48 56 60 12 82 18c20 6 32 44 34 74Z", c) + path("M83 82C71 54 76 32 84 34c8 4 16 26 18 48Z", inner),
  lop: (c: string, inner: string) =>
    path("M86 62C56 48 26 66 24 112c-2 38 8 66 24 64 18-4 26-40 38-70Z", c) +
    path("M50 88c-12 18-14 46-6 68 8-12 12-36 20-56Z", inner),
  dog: (c: string) => path("M92 58C66 44 38 56 34 92c-2 26 6 46 18 46 16 0 24-28 40-50Z", c),
  leaf: (c: string, inner: string) =>
    path("M78 104C54 110 26 100 16 78c22-14 52-10 70 8Z", c) + path("M70 96c-16 2-32-4-40-14 14-6 32-2 42 6Z", inner),
  tuft: (c: string, inner: string) =>
    path("M62 104C46 70 44 36 50 24c16 8 44 22 62 44Z", c) + path("M50 24c2 14 4 24 8 32l12-18Z", inner),
  koala: (c: string, inner: string) =>
    [
      [48, 84, 28],
      [36, 102, 16],
      [62, 66, 20],
      [42, 70, 16],
    ]
      .map(([x, y, r]) => dot(x!, y!, r!, c))
      .join("") + dot(52, 90, 16, inner),
  small: (c: string, inner: string) => oval(62, 84, 16, 14, c) + oval(63, 86, 8, 7, inner),
  elephant: (c: string, inner: string) =>
    path("M74 76C30 46-4 74 2 122c6 42 40 58 76 36Z", c) + path("M66 92C40 76 20 90 22 120c4 22 22 32 44 24Z", inner),
};

const marks = {
  patches: (c: string) => mirrored(turned(24, 96, 124, oval(95, 126, 19, 25, c))),
  mask: (c: string) =>
    path(
      "M44 130c10-22 42-28 66-14 8 6 28 6 36 0 24-14 56-8 66 14-8 22-34 30-58 22-10-4-42-4-52 0-24 8-50 0-58-22Z",
      c,
    ),
  blaze: (c: string) => path("M112 54c10-4 22-4 32 0 6 30 12 50 12 78 0 30-56 30-56 0 0-28 6-48 12-78Z", c),
  stripes: (c: string) =>
    line("M128 58v22M106 62l4 18M150 62l-4 18M54 122l20 4M52 142l20-2M202 122l-20 4M204 142l-20-2", c, 8),
  badger: (c: string) => mirrored(path("M82 64c18-8 30-6 34 4 2 26-4 62-20 92-16 0-36-12-44-26 4-30 14-56 30-70Z", c)),
  cheeks: (c: string) =>
    path("M50 146c14-8 26-18 42-18 20 0 26 14 36 14s16-14 36-14c16 0 28 10 42 18-10 32-42 50-78 50s-68-18-78-50Z", c),
  spot: (c: string) => path("M140 60c32 2 62 26 64 62 0 26-34 36-52 20-16-16-24-58-12-82Z", c),
  heart: (c: string) => path("M128 96c12-36 76-30 72 26-4 44-42 66-72 70-30-4-68-26-72-70-4-56 60-62 72-26Z", c),
  spots: (c: string) =>
    [
      [104, 68, 8],
      [126, 60, 6],
      [150, 68, 9],
      [92, 90, 7],
      [166, 92, 7],
      [128, 80, 7],
    ]
      .map(([x, y, r]) => dot(x!, y!, r!, c))
      .join(""),
};

const muzzles = {
  none: () => "",
  dot: (nose: string) =>
    oval(128, 146, 10, 7.5, nose) +
    oval(125, 144, 3.5, 2, "#fff", faint(0.6)) +
    line("M128 153v5q-8 9-17 3M128 158q8 9 17 3", nose, 4.4),
  soft: (nose: string, c: string) =>
    oval(128, 160, 37, 27, c) +
    oval(128, 148, 13, 9, nose) +
    oval(124, 145, 4.5, 2.4, "#fff", faint(0.6)) +
    line("M128 157v6q-8 9-17 3M128 163q8 9 17 3", nose, 4.4),
  big: (nose: string, c: string) =>
    oval(128, 158, 56, 36, c) + mirrored(oval(110, 142, 5, 7, nose)) + line("M96 166q32 20 64 0", nose, 5),
  snout: (nose: string, c: string) =>
    oval(128, 150, 30, 21, c) + mirrored(oval(118, 150, 4.5, 7, nose)) + line("M116 180q12 9 24 0", nose, 4.6),
  long: (nose: string, c: string) =>
    path("M94 148c0-16 14-24 34-24s34 8 34 24c0 30-12 48-34 48s-34-18-34-48Z", c) +
    mirrored(oval(117, 152, 4, 5.5, nose)) +
    line("M113 174q15 12 30 0", nose, 4.6),
  koala: (nose: string) =>
    box(113, 122, 30, 42, 15, nose) + oval(122, 132, 4, 7, "#fff", faint(0.4)) + line("M115 174q13 9 26 0", nose, 4.6),
  teeth: (nose: string, c: string) =>
    oval(128, 158, 40, 25, c) +
    oval(128, 146, 13, 9, nose) +
    line("M98 162q14 12 30 0q16 12 30 0", nose, 4.4) +
    path("M117 168h10v16q-10 1-10-6ZM129 168h10v10q0 7-10 6Z", "#fff"),
  trunk: (nose: string, c: string) =>
    path("M108 134c0-12 40-12 40 0 2 40 0 58 22 60 8 0 12-6 20-4 8 4 6 18-6 24-34 14-66-6-70-40Z", c) +
    line("M116 152q14 6 28 0M116 170q14 6 30-2M124 190q12 2 24-8", nose, 3.6, faint(0.4)),
  tusks: (nose: string, c: string) =>
    path("M104 168h12c0 20-2 34-7 38-5-6-7-20-5-38ZM140 168h12c2 18 0 32-5 38-5-4-7-18-7-38Z", "#fffdf4") +
    mirrored(oval(108, 158, 26, 20, c)) +
    oval(128, 144, 13, 9, nose) +
    mirrored(dot(98, 158, 2, nose) + dot(106, 164, 2, nose) + dot(112, 156, 2, nose)),
};

const horns = {
  goat: (c: string) => mirrored(path("M94 66C72 56 56 34 62 8c16 20 34 32 52 46Z", c)),
  cow: (c: string) => mirrored(path("M84 68C56 66 38 50 40 24c14 18 36 20 58 30Z", c)),
  antlers: (c: string) => mirrored(line("M98 64C84 46 66 36 58 12M78 38L54 40M66 26L84 12", c, 10)),
  unicorn: (c: string) => path("M112 58L130 0l16 58Z", c) + line("M119 42l20 4M123 26l13 3", deep(c, 0.16), 4),
  ossicones: (c: string) => mirrored(line("M102 62L92 24", c, 10) + dot(91, 20, 11, deep(c, 0.35))),
  ridge: (c: string) =>
    path("M92 66c2-20 8-30 14-34 6 8 8 14 10 22 2-18 8-28 12-32 6 6 10 16 12 32 2-8 4-14 10-22 6 6 12 16 14 34Z", c),
  mane: (c: string) =>
    Array.from({ length: 14 }, (_, at) =>
      dot(
        Math.round(128 + 82 * Math.cos((at * Math.PI) / 7)),
        Math.round(126 + 78 * Math.sin((at * Math.PI) / 7)),
        27,
        at % 2 ? c : light(c, 0.12),
      ),
    ).join(""),
  wool: (c: string) =>
    [
      [78, 74, 22],
      [100, 56, 24],
      [128, 48, 26],
      [156, 56, 24],
      [178, 74, 22],
      [112, 74, 18],
      [144, 74, 18],
    ]
      .map(([x, y, r]) => dot(x!, y!, r!, c))
      .join(""),
  spikes: (c: string) =>
    path(
      `M${Array.from({ length: 38 }, (_, at) => [128, 116].map((middle, axis) => Math.round(middle + (at % 2 ? 88 : 110) * [Math.cos, Math.sin][axis]!((at * Math.PI) / 19))).join(" ")).join("L")}Z`,
      c,
      `stroke="${c}" stroke-width="8" stroke-linejoin="round"`,
    ),
  tuft: (c: string) => path("M106 62c-4-18 4-34 16-42 0 8 2 14 6 18 4-8 10-12 18-14-2 14 2 26 6 38Z", c),
};

const worn = {
  scarf: (c: string) =>
    path("M72 196c24 16 88 16 112 0 6 10 6 20 0 28-26 16-86 16-112 0-6-8-6-18 0-28Z", c) +
    path("M152 222c14-3 25-8 32-12 6 14 8 30 6 46-10 3-20 3-28 0 0-14-3-25-10-34Z", light(c, 0.12)) +
    line("M84 212c26 10 62 10 88 0", light(c, 0.28), 4, faint(0.6)),
  bow: (c: string) =>
    path("M122 210L88 194c-5 12-5 28 0 40ZM134 210l34-16c5 12 5 28 0 40Z", c) + dot(128, 212, 11, deep(c, 0.15)),
  tie: (c: string) => path("M114 200h28l-6 14 12 46h-40l12-46Z", c) + path("M114 200h28l-6 14h-16Z", deep(c, 0.18)),
  collar: (c: string) =>
    path("M70 196c26 16 90 16 116 0l4 14c-30 18-94 18-124 0Z", c) +
    dot(128, 224, 12, "#ffd166") +
    dot(124, 220, 3.5, "#fff", faint(0.7)),
  shirt: (c: string) =>
    path("M40 262c4-42 36-64 88-64s84 22 88 64Z", c) +
    path("M92 198l36 26 36-26 8 8-26 30-18-12-18 12-26-30Z", light(c, 0.4)),
  bells: (c: string) =>
    path("M70 198c26 14 90 14 116 0l3 10c-30 16-92 16-122 0Z", c) +
    [88, 108, 128, 148, 168].map((x, at) => dot(x, 216 + [0, 5, 7, 5, 0][at]!, 7, "#ffd166")).join(""),
  none: () => "",
};

interface Animal {
  fur: string;
  second?: string;
  dark?: string;
  face?: keyof typeof faces;
  ears: keyof typeof ears;
  earColor?: string;
  muzzle: keyof typeof muzzles;
  muzzleColor?: string;
  marks?: [keyof typeof marks, string][];
  horns?: [keyof typeof horns, string];
  /** Drawn in front of the forehead instead of behind it. */
  before?: [keyof typeof horns, string];
  wear?: [keyof typeof worn, string?];
  look?: Features;
  ground?: Ground;
}

export function animal(
  accent: string,
  {
    fur,
    second = light(fur, 0.7),
    dark = "#4a2c2e",
    face = "round",
    look = {},
    wear: [kind, color = "#0f6b65"] = ["none"],
    ...it
  }: Animal,
): string {
  const ear = ears[it.ears](it.earColor ?? fur, it.ears === "tuft" ? dark : mix(second, "#f2938c", 0.35));
  return (
    ground(accent, it.ground) +
    path("M50 262c2-44 30-66 78-66s76 22 78 66Z", deep(fur, 0.06)) +
    path("M98 204c0 26 12 44 30 58 18-14 30-32 30-58Z", second) +
    moving(
      "sway",
      it.horns ? horns[it.horns[0]](it.horns[1]) : "",
      moving("ear", ear),
      `<g transform="matrix(-1 0 0 1 256 0)">${ear}</g>`,
      path(faces[face], fur),
      (it.marks ?? []).map(([mark, color]) => marks[mark](color)).join(""),
      it.before ? horns[it.before[0]](it.before[1]) : "",
      muzzles[it.muzzle](dark, it.muzzleColor ?? second),
      features({ y: 118, apart: 33, mouth: "none", ...look }),
    ) +
    worn[kind](color)
  );
}

interface Bird {
  feathers: string;
  face?: string;
  beak: "small" | "hooked" | "flat" | "large";
  beakColor?: string;
  crest?: "tuft" | "ears" | "comb" | "fan" | "none";
  crestColor?: string;
  look?: Features;
  wear?: [keyof typeof worn, string?];
  ground?: Ground;
}

export function bird(
  accent: string,
  {
    feathers,
    face = light(feathers, 0.6),
    beak,
    beakColor = "#f5a02f",
    crest = "none",
    crestColor = deep(feathers, 0.2),
    look,
    wear: [kind, color = "#0f6b65"] = ["none"],
    ...it
  }: Bird,
): string {
  const low = deep(beakColor, 0.18);
  return (
    ground(accent, it.ground) +
    path("M44 262c0-52 34-78 84-78s84 26 84 78Z", deep(feathers, 0.1)) +
    path("M86 262c0-34 16-52 42-52s42 18 42 52Z", face) +
    moving(
      "sway",
      moving(
        "ear",
        {
          none: "",
          tuft: path("M120 54C104 38 104 18 112 8c6 8 10 16 12 24 2-12 10-20 20-24 2 18-4 34-12 46Z", crestColor),
          ears: mirrored(path("M62 96C46 66 48 40 54 28c14 14 40 24 58 34Z", crestColor)),
          comb: [
            [108, 44, 14],
            [128, 36, 17],
            [149, 44, 14],
          ]
            .map(([x, y, r]) => dot(x!, y!, r!, crestColor))
            .join(""),
          fan: [-44, -22, 0, 22, 44]
            .map((turn) => turned(turn, 128, 70, path("M120 60c-6-24-2-44 8-54 10 10 14 30 8 54Z", crestColor)))
            .join(""),
        }[crest],
      ),
      path("M128 48c44 0 74 32 74 76 0 46-32 74-74 74s-74-28-74-74c0-44 30-76 74-76Z", feathers),
      path("M128 100c10-24 62-22 62 22 0 38-28 60-62 60s-62-22-62-60c0-44 52-46 62-22Z", face),
      features({ y: 118, apart: 30, mouth: "none", ...look }),
      {
        small:
          path("M114 138c8-8 20-8 28 0-2 14-8 22-14 24-6-2-12-10-14-24Z", beakColor) +
          line("M114 139q14 9 28 0", low, 3.5),
        hooked:
          path("M112 134c8-14 26-12 32 2 2 16-6 28-12 38-4-8-18-20-20-40Z", beakColor) +
          path("M112 134c8-14 26-12 32 2-10 4-22 4-32-2Z", light(beakColor, 0.35)),
        flat:
          path("M92 148c14-20 58-20 72 0 4 16-16 26-36 26s-40-10-36-26Z", beakColor) +
          line("M94 150q34 18 68 0", low, 4) +
          mirrored(dot(120, 140, 2.2, low)),
        large:
          path("M104 128c16-18 66-14 92 12 14 16 16 34 10 46-16-14-40-12-64-14-26-2-46-22-38-44Z", beakColor) +
          path("M182 136c24 12 30 34 24 50-10-8-20-11-32-12 8-8 12-22 8-38Z", ink) +
          line("M108 152c22 10 50 8 84 18", low, 4),
      }[beak],
    ) +
    worn[kind](color)
  );
}

interface Robot {
  shell: string;
  screen?: string;
  lamp?: string;
  head: "round" | "box" | "dome" | "tv" | "egg";
  eyes?: "bars" | "rings" | "arcs" | "dots";
  top?: "antenna" | "two" | "propeller" | "bolt" | "leaf" | "none";
  sides?: "pads" | "bolts" | "fins" | "none";
  ground?: Ground;
}

export function robot(
  accent: string,
  { shell, screen = "#123f44", lamp = "#8df5e2", head, eyes = "bars", top = "antenna", sides = "pads", ...it }: Robot,
): string {
  const edge = mix(shell, deep(accent, 0.1), 0.4);
  const joint = deep(accent, 0.18);
  const [outline, shade] = {
    round: [
      box(56, 54, 144, 138, 58, shell),
      path("M142 54c32 0 58 26 58 58v22c0 32-26 58-58 58h-14c38-4 52-26 52-62s-12-70-38-76Z", edge, faint(0.75)),
    ],
    box: [
      box(52, 60, 152, 132, 28, shell),
      path("M176 60c16 0 28 12 28 28v76c0 16-12 28-28 28h-24c20-2 30-12 30-30V88c0-14-4-24-6-28Z", edge, faint(0.75)),
    ],
    dome: [
      path("M52 192V126a76 76 0 0 1 152 0v66q0 6-8 6H60q-8 0-8-6Z", shell),
      path("M150 54c32 10 54 38 54 72v66q0 6-8 6h-30c12-30 18-104-16-144Z", edge, faint(0.75)),
    ],
    tv: [
      box(40, 66, 176, 126, 34, shell),
      path("M184 66c18 0 32 16 32 34v58c0 18-14 34-34 34h-22c22-2 32-14 32-32v-62c0-16-4-26-8-32Z", edge, faint(0.75)),
    ],
    egg: [
      path("M128 44c44 0 74 44 74 90 0 42-32 62-74 62s-74-20-74-62c0-46 30-90 74-90Z", shell),
      path("M140 45c38 6 62 48 62 89 0 42-32 62-74 62 40-14 52-40 48-80-2-30-16-58-36-71Z", edge, faint(0.75)),
    ],
  }[head] as [string, string];
  const glow = (x: number) =>
    ({
      bars: box(x - 8, 108, 16, 23, 8, lamp) + dot(x - 2.5, 114, 3, "#fff"),
      rings:
        `<circle cx="${x}" cy="120" r="12" fill="none" stroke="${lamp}" stroke-width="6"/>` + dot(x, 120, 3, "#fff"),
      arcs: line(`M${x - 11} 124q11-16 22 0`, lamp, 6.5),
      dots: dot(x, 120, 9, lamp) + dot(x - 3, 117, 3, "#fff"),
    })[eyes];
  return (
    ground(accent, it.ground) +
    path("M58 262c0-40 26-58 58-60h24c32 2 58 20 58 60Z", shell) +
    path("M150 203c28 6 48 24 48 59h-28c0-30-6-48-20-59Z", edge) +
    box(108, 186, 40, 24, 10, edge) +
    line("M112 226h4a8 8 0 0 1 8 8v18", "#0e4a45", 6) +
    line("M144 226h-4a8 8 0 0 0-8 8v6M132 252v.01", "#f2a02d", 6) +
    moving(
      "sway",
      {
        none: "",
        antenna:
          line("M128 58V38", edge, 7) + moving("glow", dot(128, 29, 11, "#f7a830") + dot(124.5, 25.5, 3.5, "#ffe2ac")),
        two: mirrored(line("M100 62L84 36", edge, 7)) + moving("glow", mirrored(dot(82, 32, 9, lamp))),
        propeller:
          line("M128 58V34", edge, 7) +
          moving("ear", oval(102, 32, 26, 7, joint) + oval(154, 32, 26, 7, light(joint, 0.3))) +
          dot(128, 32, 7, "#f7a830"),
        bolt: box(112, 34, 32, 26, 8, joint) + moving("glow", box(118, 26, 20, 12, 6, "#f7a830")),
        leaf:
          line("M128 58V36", "#4c8a45", 6) +
          moving(
            "ear",
            path("M128 38c-22 2-34-8-36-26 20-4 34 6 36 26Z", "#6fae5c") +
              path("M128 40c20 0 32-10 32-28-20-2-32 8-32 28Z", "#82c06d"),
          ),
      }[top],
      {
        none: "",
        pads: mirrored(box(head === "tv" ? 26 : 42, 102, 30, 50, 15, joint)),
        bolts: mirrored(box(36, 114, 26, 20, 6, joint) + box(30, 108, 12, 32, 6, light(joint, 0.2))),
        fins: mirrored(path("M60 108L22 92c-4 20 0 44 10 58l28-4Z", joint)),
      }[sides],
      outline,
      shade,
      head === "tv" ? box(60, 84, 136, 90, 24, screen) : box(72, 84, 112, 82, 38, screen),
      path("M84 110c2-12 10-18 22-18h14c-20 4-30 12-34 28Z", "#fff", faint(0.13)),
      moving("blink", glow(104) + glow(152)),
      line("M117 144q11 9 22 0", lamp, 5.5),
      mirrored(oval(88, 142, 8, 5, "#ff9d7a", faint(0.75))),
    )
  );
}

/** A figure that stands on the ground and is squashed a little when it moves. */
export const figure = (accent: string, shape: Ground, ...drawn: string[]) =>
  ground(accent, shape) + oval(128, 232, 84, 12, deep(accent, 0.3), faint(0.25)) + moving("squash", ...drawn);

export const floating = (accent: string, shape: Ground, ...drawn: string[]) =>
  ground(accent, shape) + moving("sway", ...drawn);
