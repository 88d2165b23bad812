import { animal, features, figure, floating } from "./creatures.ts";
import { box, deep, dot, faint, ground, ink, light, line, mirrored, moving, oval, path, turned } from "./strokes.ts";

/** Faces that are drawn individually instead of being assembled from parts. */

type Draw = (accent: string) => string;
const shine = (d: string) => line(d, "#fff", 8, faint(0.75));

export const fox: Draw = (c) => {
  const fur = "#ee7f3e",
    cream = "#fff3e2",
    dark = "#5a2f2b",
    scarf = "#0f6b65";
  return (
    ground(c, "hill") +
    path("M56 262c2-42 30-62 72-62s70 20 72 62Z", fur) +
    path("M104 206c0 26 10 42 24 56 14-14 24-30 24-56Z", cream) +
    moving(
      "sway",
      moving(
        "ear",
        path("M66 106C52 70 54 38 62 28c6-7 38 16 54 38Z", fur) + path("M72 92c-8-24-7-42-3-48 6 1 20 14 28 25Z", dark),
      ),
      path("M190 106c14-36 12-68 4-78-6-7-38 16-54 38Z", fur) + path("M184 92c8-24 7-42 3-48-6 1-20 14-28 25Z", dark),
      path(
        "M128 56c40 0 64 24 68 58 8 10 15 19 20 32-12 2-19 6-24 12-16 20-38 34-64 34s-48-14-64-34c-5-6-12-10-24-12 5-13 12-22 20-32 4-34 28-58 68-58Z",
        fur,
      ),
      path(
        "M40 146c14-6 28-20 46-20 20 0 32 12 42 12s22-12 42-12c18 0 32 14 46 20-12 2-19 6-24 12-16 20-38 34-64 34s-48-14-64-34c-5-6-12-10-24-12Z",
        cream,
      ),
      path("M112 62c4 14 9 20 16 26 7-6 12-12 16-26-10-5-22-5-32 0Z", light(fur, 0.4)),
      moving("blink", [96, 160].map((x) => oval(x, 121, 7.5, 9.5, ink) + dot(x - 2.7, 117, 3, "#fff")).join("")),
      mirrored(oval(80, 148, 9.5, 6, "#f47c62", faint(0.5))),
      path("M115 142c0-6 6-8 13-8s13 2 13 8-7 12-13 12-13-6-13-12Z", dark) +
        oval(124, 139, 4, 2.2, "#fff", faint(0.55)),
      line("M128 154v5M128 159q-8 9-17 3M128 159q8 9 17 3", dark, 4),
    ) +
    path("M72 196c24 16 88 16 112 0 6 10 6 20 0 28-26 16-86 16-112 0-6-8-6-18 0-28Z", scarf) +
    path("M152 222c14-3 25-8 32-12 6 14 8 30 6 46-10 3-20 3-28 0 0-14-3-25-10-34Z", light(scarf, 0.12)) +
    line("M84 212c26 10 62 10 88 0", light(scarf, 0.28), 4, faint(0.6))
  );
};

export const riceCake: Draw = (c) =>
  figure(
    c,
    "hill",
    path("M36 178c0-58 38-106 92-106s92 48 92 106c0 40-32 56-92 56s-92-16-92-56Z", "#fffaf4"),
    path("M190 102c19 19 30 46 30 76 0 40-32 56-92 56-30 0-53-4-69-13 22 5 44 6 66 3 52-6 78-42 65-122Z", "#f3dcd8"),
    path("M124 78c-26-2-40-18-42-42 26-4 44 8 50 36 2-22 16-36 42-36 0 26-16 42-42 42Z", "#6fae5c"),
    line("M100 50c12 6 20 14 25 25M158 50c-12 6-19 14-24 25", "#4c8a45", 3.6),
    features({ y: 152, mouth: "laugh", cheeks: "#f58ea2" }),
    line("M64 128c6-16 15-27 27-34", "#fff", 8),
  );

export const frog: Draw = (c) => {
  const skin = "#6cb85a";
  return (
    ground(c, "wave") +
    path("M40 262c4-40 34-60 88-60s84 20 88 60Z", deep(skin, 0.1)) +
    path("M84 262c4-28 20-42 44-42s40 14 44 42Z", "#eef5c8") +
    moving(
      "sway",
      mirrored(dot(78, 74, 33, skin)),
      path("M128 74c58 0 96 26 96 64 0 40-40 64-96 64s-96-24-96-64c0-38 38-64 96-64Z", skin),
      path("M36 152c30 26 154 26 184 0-8 32-44 50-92 50s-84-18-92-50Z", "#eef5c8"),
      moving(
        "blink",
        mirrored(dot(78, 74, 21, "#fff")) +
          [80, 176].map((x) => dot(x, 76, 12, ink) + dot(x - 4, 71, 4, "#fff")).join(""),
      ),
      line("M60 146q68 40 136 0", "#356b35", 5.5),
      mirrored(dot(118, 118, 2.5, "#356b35")),
      mirrored(oval(58, 134, 12, 7, "#f58a6b", faint(0.6))),
    )
  );
};

export const sun: Draw = (c) =>
  floating(
    c,
    "wave",
    moving(
      "turn",
      Array.from({ length: 12 }, (_, at) =>
        turned(at * 30, 128, 128, path("M112 44L128 8l16 36Z", at % 2 ? "#f7a830" : "#fbc04f")),
      ).join(""),
    ),
    dot(128, 128, 82, "#ffd35c"),
    path("M178 63a82 82 0 0 1-106 124c76 14 124-42 106-124Z", "#f9bd45", faint(0.7)),
    shine("M70 112c4-20 14-34 30-42"),
    features({ y: 122, mouth: "laugh", cheeks: "#f2774e" }),
  );

export const moon: Draw = () =>
  `<rect width="256" height="256" fill="#3d4a86"/>` +
  dot(128, 136, 110, "#4b5a9c") +
  moving(
    "glow",
    [
      [40, 56, 5],
      [66, 28, 4],
      [28, 190, 4],
      [226, 196, 5],
      [30, 112, 3],
    ]
      .map(([x, y, r]) => dot(x!, y!, r!, "#ffe6a6"))
      .join(""),
  ) +
  moving(
    "sway",
    dot(128, 142, 84, "#fdeec2"),
    path("M190 86a84 84 0 0 1-118 118c84 18 140-46 118-118Z", "#efd596", faint(0.8)),
    dot(74, 172, 9, "#efd596"),
    dot(92, 194, 5, "#efd596"),
    dot(178, 176, 8, "#e3c47d"),
    features({ y: 138, eyes: "sleepy", cheeks: "#f58a6b" }),
    path(
      "M54 102C62 54 100 24 148 26c40 2 72 22 84 62-18-12-34-14-50-10 10 6 18 14 24 24-44-18-104-18-152 0Z",
      "#e0566b",
    ),
    path("M148 26c40 2 72 22 84 62-18-12-34-14-50-10-6-22-18-40-34-52Z", "#b93f57"),
    path("M46 98c50-24 116-24 166 0 6 6 2 18-6 18-48-18-108-18-154 0-8 0-12-12-6-18Z", "#fff3f0"),
    dot(230, 94, 14, "#fff3f0"),
  );

export const cloud: Draw = (c) =>
  floating(
    c,
    "corner",
    ...["#d3e2f1", "#ffffff"].map(
      (fill, at) =>
        `<g transform="translate(${at * -5} ${at * -8})">${dot(72, 150, 44, fill)}${dot(122, 112, 60, fill)}${dot(184, 142, 50, fill)}${box(60, 130, 136, 64, 30, fill)}</g>`,
    ),
    line("M76 96c4-16 14-27 28-33", "#e3eef8", 8),
    features({ y: 126, eyes: "happy", cheeks: "#f58ea2" }),
    moving(
      "glow",
      [
        [84, 218],
        [128, 226],
        [172, 218],
      ]
        .map(([x, y]) => path(`M${x} ${y! - 10}c8 12 9 16 9 20a9 9 0 0 1-18 0c0-4 1-8 9-20Z`, "#3f8fd0"))
        .join(""),
    ),
  );

export const crystal: Draw = (c) =>
  figure(
    c,
    "arch",
    path("M128 22l76 60-24 150H76L52 82Z", "#b69af0"),
    path("M128 22l76 60-24 150h-30l14-142Z", "#8f74d6"),
    path("M128 22L52 82l40 8Z", "#e4d8ff"),
    path("M128 22l76 60-40 8Z", "#a78be6"),
    path("M92 90h72l-14 142h-44Z", "#c9b2f7"),
    features({ y: 140, apart: 24, size: 0.9, cheeks: "#f27fae" }),
    moving("glow", path("M206 40l5 13 13 5-13 5-5 13-5-13-13-5 13-5Z", "#fff")),
  );

export const mushroom: Draw = (c) =>
  figure(
    c,
    "hill",
    path("M80 136h96c-2 30 6 54 12 76 4 16-10 22-60 22s-64-6-60-22c6-22 14-46 12-76Z", "#fff1dc"),
    path("M152 136h24c-2 30 6 54 12 76 4 16-10 22-60 22 30-12 34-50 24-98Z", "#ecd3b4"),
    path("M20 128c0-60 46-100 108-100s108 40 108 100c0 18-30 24-108 24S20 146 20 128Z", "#d8503f"),
    path("M26 136c20 8 184 8 204 0 0 12-30 18-102 18S26 148 26 136Z", "#b03c36"),
    [
      [80, 78, 17],
      [136, 56, 14],
      [186, 92, 17],
      [128, 108, 11],
      [50, 118, 10],
    ]
      .map(([x, y, r]) => dot(x!, y!, r!, "#fff3e2"))
      .join(""),
    features({ y: 178, apart: 24, size: 0.9 }),
  );

export const star: Draw = (c) =>
  floating(
    c,
    "leaf",
    path(
      "M128 22c10 0 16 8 28 44 4 12 10 14 20 15 38 2 50 4 52 14 4 10-6 18-34 42-8 8-10 12-7 24 10 36 14 48 5 54-10 6-18 0-50-20-10-6-18-6-28 0-32 20-40 26-50 20-9-6-5-18 5-54 3-12 1-16-7-24-28-24-38-32-34-42 2-10 14-12 52-14 10-1 16-3 20-15 12-36 18-44 28-44Z",
      "#ffcf57",
    ),
    path(
      "M192 215c-10 6-18 0-50-20-10-6-18-6-28 0-32 20-40 26-50 20 60-6 116-30 134-82 0 6-4 12-11 28 10 36 14 48 5 54Z",
      "#f3b03d",
      faint(0.7),
    ),
    shine("M108 72c3-10 6-16 9-21"),
    features({ y: 122, apart: 26, eyes: "happy", mouth: "laugh" }),
  );

export const bulb: Draw = (c) =>
  figure(
    c,
    "sun",
    path("M94 176h68v34c0 16-10 24-34 24s-34-8-34-24Z", "#8d97a8"),
    line("M96 192h64M98 208h60", "#6a7487", 6),
    moving(
      "glow",
      path("M128 24c50 0 82 34 82 78 0 36-26 50-38 78H84c-12-28-38-42-38-78 0-44 32-78 82-78Z", "#ffe08a"),
    ),
    path("M180 44c20 14 30 34 30 58 0 36-26 50-38 78h-34c34-34 56-78 42-136Z", "#f9c859", faint(0.7)),
    shine("M68 92c3-18 12-30 26-38"),
    features({ y: 104, mouth: "laugh" }),
  );

export const planet: Draw = () =>
  `<rect width="256" height="256" fill="#2e3a63"/>` +
  path("M0 176c44-54 92-66 140-46s82 12 116-26v152H0Z", "#3b4a7a") +
  moving(
    "glow",
    [
      [40, 44, 5],
      [214, 40, 6],
      [222, 214, 5],
      [34, 206, 4],
      [150, 22, 3],
    ]
      .map(([x, y, r]) => dot(x!, y!, r!, "#ffe6a6"))
      .join(""),
  ) +
  moving(
    "sway",
    turned(-16, 128, 132, path("M8 132c0-22 54-38 120-38s120 16 120 38Z", "#f0c27a")),
    dot(128, 130, 76, "#ef8f6b"),
    path("M56 106q70 22 142-4l5 16q-74 28-150 6Z", "#f9b391"),
    path("M176 70a76 76 0 0 1-98 118c70 10 112-44 98-118Z", "#d8704f", faint(0.7)),
    features({ y: 122, apart: 25, cheeks: "#c94f3f", mouth: "smile" }),
    turned(-16, 128, 132, path("M8 132c10 18 60 28 120 28s110-10 120-28c6 28-50 46-120 46S2 160 8 132Z", "#ffdb9b")),
  );

export const axolotl: Draw = (c) => {
  const skin = "#f6a9bb",
    gill = "#dd5f80";
  const frond =
    line("M60 92Q34 66 14 66M50 118Q24 106 4 112M52 146Q28 148 12 164", gill, 12) +
    line("M44 74l-4-12M30 67l-6-10M38 108l-6-12M20 108l-8-10M40 148l2 13M26 154l2 13", gill, 7);
  return (
    ground(c, "wave") +
    path("M56 262c2-40 30-60 72-60s70 20 72 60Z", deep(skin, 0.07)) +
    moving(
      "sway",
      moving("ear", frond),
      `<g transform="matrix(-1 0 0 1 256 0)">${frond}</g>`,
      path("M128 58c52 0 86 30 86 70s-36 66-86 66-86-26-86-66 34-70 86-70Z", skin),
      path("M64 164c30 14 98 14 128 0-14 20-36 30-64 30s-50-10-64-30Z", light(skin, 0.5)),
      features({ y: 118, apart: 46, size: 0.95, cheeks: gill, mouth: "none" }),
      line("M100 138q28 20 56 0", "#a13d56", 5),
      shine("M66 104c6-14 16-22 30-26"),
    )
  );
};

export const bat: Draw = () =>
  `<rect width="256" height="256" fill="#4a3f73"/>` +
  dot(186, 70, 62, "#f6d98b") +
  moving(
    "sway",
    moving("ear", path("M84 150C50 120 20 124 4 150c12 0 20 6 24 18 12-6 22-2 28 10 10-6 20-4 30 4Z", "#6d5ba6")),
    `<g transform="matrix(-1 0 0 1 256 0)">${path("M84 150C50 120 20 124 4 150c12 0 20 6 24 18 12-6 22-2 28 10 10-6 20-4 30 4Z", "#6d5ba6")}</g>`,
    mirrored(
      path("M74 108C58 66 62 34 70 26c14 8 34 28 46 48Z", "#7f6bbd") +
        path("M78 92c-8-24-7-40-4-46 8 6 18 18 24 28Z", "#e596a8"),
    ),
    path("M128 68c42 0 68 30 68 76s-28 78-68 78-68-32-68-78 26-76 68-76Z", "#7f6bbd"),
    path("M128 160c22 0 34 16 34 34 0 16-14 28-34 28s-34-12-34-28c0-18 12-34 34-34Z", "#b7a7e6"),
    features({ y: 124, apart: 27, eyes: "big", size: 0.9, mouth: "none" }),
    line("M106 158q22 18 44 0", ink, 5),
    path("M113 162l5 12 5-9ZM143 162l-5 12-5-9Z", "#fff"),
  );

export const cactus: Draw = (c) =>
  figure(
    c,
    "hill",
    line("M80 150H58c-10 0-16-6-16-16v-14M176 132h22c10 0 16-6 16-16V96", "#3f9160", 26),
    path("M76 190V96c0-36 22-60 52-60s52 24 52 60v94Z", "#54ac73"),
    path("M146 40c20 8 34 28 34 56v94h-36c14-40 18-110 2-150Z", "#3f9160", faint(0.7)),
    line("M100 66v10M100 176v-8M156 176v-8M128 58v8M156 70v8", "#d5f0d2", 4),
    path("M64 186h128l-10 42c-2 6-106 6-108 0Z", "#d97b4f"),
    box(56, 178, 144, 20, 8, "#ec9468"),
    features({ y: 112, apart: 24, size: 0.95 }),
    moving(
      "ear",
      [0, 72, 144, 216, 288].map((turn) => turned(turn, 128, 32, oval(128, 20, 8, 12, "#f27fae"))).join("") +
        dot(128, 32, 7, "#ffd166"),
    ),
  );

export const octopus: Draw = (c) => {
  const skin = "#e8745f";
  return figure(
    c,
    "wave",
    line(
      "M70 168q-8 44-44 44M94 180q0 44-24 48M128 184v44M162 180q0 44 24 48M186 168q8 44 44 44",
      deep(skin, 0.12),
      24,
    ),
    path("M128 28c56 0 90 40 90 86 0 42-30 74-90 74s-90-32-90-74c0-46 34-86 90-86Z", skin),
    path("M188 56c20 16 30 36 30 58 0 42-30 74-90 74 54-16 78-66 60-132Z", deep(skin, 0.12), faint(0.6)),
    [
      [86, 58, 8],
      [110, 48, 5],
      [166, 60, 7],
    ]
      .map(([x, y, r]) => dot(x!, y!, r!, light(skin, 0.4)))
      .join(""),
    features({ y: 118, apart: 32, eyes: "big", mouth: "smile", cheeks: "#b93b3b" }),
  );
};

export const ghost: Draw = () =>
  `<rect width="256" height="256" fill="#3f5a78"/>` +
  path("M34 256V124a94 94 0 0 1 188 0v132Z", "#4f6d8d") +
  moving(
    "squash",
    path(
      "M52 214V118c0-48 32-82 76-82s76 34 76 82v96c0 14-14 16-22 4-8-10-20-10-28 0s-20 12-26 2c-6 10-18 8-26-2s-20-10-28 0c-8 12-22 10-22-4Z",
      "#f6fafd",
    ),
    path("M164 46c26 14 40 40 40 72v96c0 14-14 16-22 4-8-10-20-10-28 0 26-50 28-120 10-172Z", "#cfdfec"),
    features({ y: 112, apart: 27, mouth: "oh" }),
    shine("M72 106c2-20 10-34 24-42"),
  );

export const snowman: Draw = (c) =>
  figure(
    c,
    "hill",
    dot(128, 204, 66, "#f7fbfd"),
    path("M180 164a66 66 0 0 1-92 92h92Z", "#d6e4ee", faint(0.8)),
    dot(128, 112, 62, "#fff"),
    path("M170 66a62 62 0 0 1-84 90c60 10 96-30 84-90Z", "#d6e4ee", faint(0.8)),
    features({ y: 104, apart: 24, size: 0.9, mouth: "none" }),
    path("M122 116l46 10-44 10c-8-2-8-18-2-20Z", "#f08a3c"),
    line("M104 138q20 16 42 4", ink, 4.6),
    path("M74 152c24 16 84 16 108 0 6 8 6 16 0 24-26 14-82 14-108 0-6-8-6-16 0-24Z", "#3a6ea5") +
      path("M84 166c-4 18-12 34-20 46l24 6c8-14 12-28 12-46Z", "#4f86c0"),
    box(84, 34, 88, 18, 9, "#39445c"),
    box(98, 8, 60, 36, 8, "#39445c"),
    box(98, 26, 60, 10, 0, "#e0566b"),
  );

export const pumpkin: Draw = (c) =>
  figure(
    c,
    "corner",
    path("M116 66c0-20 6-34 24-42l14 12c-10 8-14 16-14 32Z", "#5d8a45"),
    oval(64, 150, 44, 72, "#e27a2c"),
    oval(192, 150, 44, 72, "#d96f24"),
    oval(94, 148, 46, 80, "#f08f3c"),
    oval(162, 148, 46, 80, "#e8822f"),
    oval(128, 146, 44, 84, "#f59d49"),
    moving("ear", path("M142 54c14-18 40-18 52-4-14 12-36 16-52 4Z", "#7cb05c")),
    features({ y: 140, apart: 34, mouth: "laugh", cheeks: "#c94f2f" }),
    shine("M78 104c2-12 6-20 12-26"),
  );

export const pear: Draw = (c) =>
  figure(
    c,
    "leaf",
    line("M130 40c0-14 4-22 12-28", "#7a4f34", 8),
    moving("ear", path("M136 34c12-22 38-26 58-14-10 20-36 30-58 14Z", "#6fae5c")),
    path(
      "M128 34c32 0 46 26 48 56 4 26 34 42 34 80 0 44-34 64-82 64s-82-20-82-64c0-38 30-54 34-80 2-30 16-56 48-56Z",
      "#c9d85a",
    ),
    path(
      "M160 50c10 12 14 26 16 40 4 26 34 42 34 80 0 44-34 64-82 64-20 0-38-4-52-10 92 0 128-90 84-174Z",
      "#a9bd3f",
      faint(0.7),
    ),
    features({ y: 154, mouth: "smile" }),
    shine("M66 156c4-16 12-24 20-34"),
  );

export const teapot: Draw = (c) =>
  figure(
    c,
    "sun",
    line("M200 122c34-8 40 50-4 58", "#3d7f9c", 15),
    path("M62 130C40 128 40 92 14 92c-4 28 10 72 50 80Z", "#4f96b5"),
    path("M128 70c56 0 88 34 88 80 0 58-32 84-88 84s-88-26-88-84c0-46 32-80 88-80Z", "#5fa9c9"),
    path("M186 90c20 14 30 36 30 60 0 58-32 84-88 84-20 0-36-4-50-10 84 0 124-58 108-134Z", "#3d7f9c", faint(0.55)),
    path("M78 78c12-30 88-30 100 0-20 10-80 10-100 0Z", "#f6eddc"),
    dot(128, 46, 13, "#f7a830"),
    [
      [76, 196],
      [104, 212],
      [152, 212],
      [180, 196],
    ]
      .map(([x, y]) => dot(x!, y!, 7, "#f6eddc"))
      .join(""),
    features({ y: 136, eyes: "happy", cheeks: "#f2906f" }),
    moving("glow", line("M20 74q-8-12 0-22t0-22", "#fff", 7)),
  );

export const acorn: Draw = (c) =>
  figure(
    c,
    "hill",
    path("M52 116h152c2 60-26 100-76 120-50-20-78-60-76-120Z", "#d99a55"),
    path("M162 116h42c2 60-26 100-76 120 30-34 44-74 34-120Z", "#bd7c3c", faint(0.8)),
    path("M40 112c0-44 36-72 88-72s88 28 88 72c0 14-20 18-88 18s-88-4-88-18Z", "#8a5a3a"),
    line("M66 92q12-14 24 0t24 0t24 0t24 0t24 0M86 68q10-12 20 0t20 0t20 0t20 0", "#6d4329", 5),
    line("M128 40c0-12 4-20 12-26", "#6d4329", 11),
    features({ y: 158, apart: 28, mouth: "laugh" }),
  );

export const drop: Draw = (c) =>
  floating(
    c,
    "arch",
    path("M128 16c44 62 78 94 78 140 0 44-34 74-78 74s-78-30-78-74c0-46 34-78 78-140Z", "#5fb4e8"),
    path("M160 62c26 34 46 60 46 94 0 44-34 74-78 74-22 0-42-8-56-22 78 8 116-56 88-146Z", "#3a8fcc", faint(0.6)),
    shine("M74 150c2-18 10-32 22-48"),
    features({ y: 144, apart: 28, mouth: "laugh", cheeks: "#f58ea2" }),
  );

export const flame: Draw = (c) =>
  figure(
    c,
    "sun",
    path(
      "M140 12c-4 40 58 62 66 124 6 58-30 98-78 98s-84-36-78-92c2-32 20-50 28-76 12 8 18 16 20 28 18-24 30-50 42-82Z",
      "#f2703a",
    ),
    path(
      "M130 92c4 26 42 40 42 82 0 36-20 60-44 60s-46-20-46-56c0-26 12-38 18-54 8 4 12 10 14 18 6-12 12-30 16-50Z",
      "#ffc14d",
    ),
    features({ y: 166, apart: 24, size: 0.9, mouth: "laugh", cheeks: "#e2502e" }),
  );

export const snail: Draw = (c) =>
  figure(
    c,
    "wave",
    line("M64 92L48 44M96 88l10-46", "#d9b98c", 9),
    moving(
      "blink",
      [46, 107].map((x) => dot(x, 42, 15, "#fff") + dot(x + 1, 43, 9, ink) + dot(x - 2, 39, 3, "#fff")).join(""),
    ),
    path("M28 126c0-30 22-46 48-46s46 18 46 46c0 40 30 56 104 62 14 2 14 42-2 44H86c-40 0-58-50-58-106Z", "#ecd0a4"),
    dot(158, 142, 70, "#a05f8f"),
    dot(158, 142, 50, "#bf7fb0"),
    dot(154, 146, 31, "#a05f8f"),
    dot(152, 148, 14, "#d9a6cd"),
    line("M48 138q20 18 40 0", "#8c4a3b", 5),
    oval(42, 124, 9, 6, "#f47c62", faint(0.5)),
    oval(82, 134, 7, 5, "#f47c62", faint(0.5)),
    shine("M112 104c8-12 18-18 30-20"),
  );

export const bee: Draw = (c) =>
  floating(
    c,
    "leaf",
    moving("ear", mirrored(path("M70 110C24 70 2 92 8 124c6 26 40 30 66 16Z", "#e6f4fb"))),
    line("M104 56C98 34 86 24 72 24M152 56c6-22 18-32 32-32", ink, 6),
    dot(70, 24, 9, "#f7a830"),
    dot(186, 24, 9, "#f7a830"),
    path("M128 48c48 0 78 34 78 82 0 60-34 102-78 102s-78-42-78-102c0-48 30-82 78-82Z", "#ffcb47"),
    path(
      "M56 166q72 30 144 0c-3 10-7 20-12 28q-60 22-120 0c-5-8-9-18-12-28ZM86 212q42 12 84 0c-12 12-26 20-42 20s-30-8-42-20Z",
      "#4b3538",
    ),
    shine("M68 112c3-16 10-26 22-34"),
    features({ y: 116, mouth: "laugh" }),
  );

export const whale: Draw = (c) =>
  figure(
    c,
    "wave",
    moving("glow", line("M128 62V34M128 36c-4-16-18-20-30-12M128 36c4-16 18-20 30-12", "#fff", 9)),
    path("M128 64c64 0 104 40 104 92 0 50-44 78-104 78S24 206 24 156c0-52 40-92 104-92Z", "#4f7fb8"),
    path("M26 170c40 24 164 24 204 0-8 42-48 64-102 64S34 212 26 170Z", "#eaf2f8"),
    line("M74 200v20M100 206v24M128 208v24M156 206v24M182 200v20", "#c5d7e6", 4),
    features({ y: 138, apart: 62, mouth: "none" }),
    line("M92 156q36 22 72 0", "#24446d", 5),
    shine("M52 132c6-18 18-30 36-36"),
  );

export const turtle: Draw = (c) => {
  const skin = "#8fc27a";
  return (
    ground(c, "sun") +
    path("M14 262c0-60 48-102 114-102s114 42 114 102Z", "#8a6a45") +
    path("M34 262c0-48 40-82 94-82s94 34 94 82Z", "#a98558") +
    line("M76 206l26 20v36M180 206l-26 20v36M102 226h52", "#8a6a45", 7) +
    moving(
      "sway",
      path("M88 180h80v34c0 24-80 24-80 0Z", deep(skin, 0.14)),
      path("M128 36c46 0 74 32 74 76 0 48-30 84-74 84s-74-36-74-84c0-44 28-76 74-76Z", skin),
      [
        [96, 60, 8],
        [120, 50, 6],
        [158, 62, 8],
        [138, 68, 5],
      ]
        .map(([x, y, r]) => dot(x!, y!, r!, deep(skin, 0.2), faint(0.5)))
        .join(""),
      features({ y: 112, apart: 34, eyes: "happy", mouth: "none" }),
      line("M98 144q30 24 60 0", "#3d6b3a", 5),
      mirrored(dot(120, 128, 2.2, "#3d6b3a")),
    )
  );
};

export const hedgehog: Draw = (c) =>
  animal(c, {
    fur: "#f0d2ac",
    second: "#fff2df",
    ears: "small",
    earColor: "#c99668",
    muzzle: "dot",
    horns: ["spikes", "#7a5643"],
    before: ["tuft", "#7a5643"],
    wear: ["none"],
    ground: "hill",
  });

export const chameleon: Draw = (c) => {
  const skin = "#4fb58f";
  return (
    ground(c, "leaf") +
    path("M60 262c2-40 28-62 68-62s66 22 68 62Z", deep(skin, 0.1)) +
    moving(
      "sway",
      path("M128 18c30 10 70 50 80 104 6 44-30 74-80 74s-86-30-80-74c10-54 50-94 80-104Z", skin),
      path("M128 18c10 22 12 52 0 84-12-32-10-62 0-84Z", "#f3c64e"),
      path("M56 150c30 20 114 20 144 0-8 30-38 46-72 46s-64-16-72-46Z", "#c7ecc0"),
      moving(
        "blink",
        [78, 178]
          .map(
            (x, at) =>
              dot(x, 112, 30, deep(skin, 0.16)) +
              dot(x, 112, 21, "#c7ecc0") +
              dot(x + (at ? 4 : -2), 112, 10, ink) +
              dot(x - 4, 108, 3.5, "#fff"),
          )
          .join(""),
      ),
      line("M70 154q58 30 116 0", "#22604b", 5),
      mirrored(dot(120, 134, 2.4, "#22604b")),
    )
  );
};
