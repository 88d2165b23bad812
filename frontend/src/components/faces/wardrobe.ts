import { deep, dot, faint, light, line, mirrored, oval, path, sheen, balls } from "./strokes.ts";

const coat = "M34 262c2-46 36-66 74-72h40c38 6 72 26 74 72Z";
/** Clothes, each with one or two colors. */
export const clothes = {
  jumper: (c: string) =>
    path(coat, c) +
    path("M102 186c8 17 44 17 52 0l7 5c-6 25-60 25-66 0Z", light(c, 0.25)) +
    line("M72 256c0-14 2-22 6-30M184 256c0-14-2-22-6-30", deep(c), 4.5),
  shirt: (c: string, under: string) =>
    path(coat, c) +
    path("M108 188l20 26 20-26-5-4h-30Z", under) +
    path("M106 183l22 31-18 14-17-38ZM150 183l-22 31 18 14 17-38Z", light(c, 0.3)),
  tie: (c: string, tie: string) =>
    path(coat, c) +
    path("M104 186l24 40 24-40Z", "#fff") +
    path("M122 202h12l-3 9 6 30-9 10-9-10 6-30Z", tie) +
    path("M106 183l22 20-16 14-16-28ZM150 183l-22 20 16 14 16-28Z", "#f4f1ea") +
    path("M93 190l32 66H66ZM163 190l-32 66h59Z", deep(c, 0.16)),
  bow: (c: string, bow: string) =>
    path(coat, c) +
    path("M100 188h56l-28 48Z", "#fff") +
    path("M126 204l-20-10v22ZM130 204l20-10v22Z", bow) +
    dot(128, 205, 5.5, deep(bow, 0.2)),
  stripes: (c: string, other: string) =>
    path(coat, c) +
    line("M46 222c50 14 114 14 164 0M38 244c56 12 124 12 180 0", other, 9) +
    path("M100 188c10 15 46 15 56 0l5 3c-6 21-60 21-66 0Z", other),
  hoodie: (c: string, cord: string) =>
    path("M62 206c4-30 28-40 66-40s62 10 66 40Z", deep(c, 0.2)) +
    path(coat, c) +
    path("M96 186c10 26 54 26 64 0l10 6c-8 36-76 36-84 0Z", light(c, 0.18)) +
    line("M114 214v22M142 214v18", cord, 4.5),
  roll: (c: string) =>
    path(coat, c) +
    path("M103 172h50c4 0 6 3 6 7v14c0 10-62 10-62 0v-14c0-4 2-7 6-7Z", light(c, 0.2)) +
    line("M108 184c12 5 28 5 40 0", deep(c, 0.18), 3.6, faint(0.5)),
  dungarees: (c: string, under: string) =>
    path(coat, under) +
    path("M100 188c8 14 48 14 56 0l5 3c-6 20-60 20-66 0Z", light(under, 0.35)) +
    path("M90 220h76v40H90Z", c) +
    line("M95 222L82 194M161 222l13-28", c, 11) +
    mirrored(dot(97, 226, 5, "#ffd166")),
  scarf: (c: string, scarf: string) =>
    path(coat, c) +
    path("M92 176c22 14 50 14 72 0 9 7 9 20 0 28-22 13-50 13-72 0-9-8-9-21 0-28Z", scarf) +
    path("M142 204c12-2 20-5 26-9 4 14 5 34 2 52h-24c0-18-1-32-4-43Z", light(scarf, 0.14)) +
    line("M100 192c18 7 38 7 56 0", light(scarf, 0.32), 4, faint(0.7)),
  beads: (c: string, beads: string) =>
    path(coat, c) +
    [100, 108, 118, 128, 138, 148, 156]
      .map((x, at) => dot(x, 194 + [0, 9, 14, 16, 14, 9, 0][at]!, 5.4, at % 2 ? light(beads, 0.3) : beads))
      .join(""),
  apron: (c: string, apron: string) =>
    path(coat, c) +
    path("M104 186l24 22 24-22 6 3-30 32-30-32Z", light(c, 0.4)) +
    path("M88 222c24-8 56-8 80 0v40H88Z", apron) +
    line("M90 222L98 192M166 222l-8-30", apron, 7),
  jacket: (c: string, under: string) =>
    path(coat, under) +
    path("M100 188c8 14 48 14 56 0l5 3c-6 20-60 20-66 0Z", light(under, 0.3)) +
    path("M34 262c2-46 30-64 62-70 4 24 8 48 8 70ZM222 262c-2-46-30-64-62-70-4 24-8 48-8 70Z", c) +
    path("M96 192l-14 10 16 26ZM160 192l14 10-16 26Z", light(c, 0.25)),
  dots: (c: string, other: string) =>
    path(coat, c) +
    [
      [58, 234],
      [84, 214],
      [92, 244],
      [118, 232],
      [146, 246],
      [150, 220],
      [178, 236],
      [196, 222],
      [72, 252],
      [202, 250],
    ]
      .map(([x, y]) => dot(x!, y!, 5, other))
      .join("") +
    path("M102 186c8 17 44 17 52 0l6 4c-6 22-58 22-64 0Z", other),
  robe: (c: string, trim: string) =>
    path(coat, c) +
    path("M96 190l42 72h-22l-34-66ZM160 190l-42 72h22l34-66Z", trim) +
    path("M106 186l22 38 22-38Z", light(trim, 0.6)),
};

/** Accessories and marks, drawn over the face and hair. */
export const things = {
  glasses: (c: string) =>
    [107, 149]
      .map((x) => `<circle cx="${x}" cy="121" r="17" fill="#fff" fill-opacity=".22" stroke="${c}" stroke-width="4.5"/>`)
      .join("") + line("M124 118q4-4 8 0M90 118l-9-3M166 118l9-3", c, 4.5),
  frames: (c: string) =>
    [88, 132]
      .map(
        (x) =>
          `<rect x="${x}" y="107" width="36" height="27" rx="8" fill="#fff" fill-opacity=".22" stroke="${c}" stroke-width="5"/>`,
      )
      .join("") + line("M124 117h8M88 115l-8-2M168 115l8-2", c, 5),
  cateye: (c: string) =>
    mirrored(
      `<path d="M88 108c10-2 24 0 34 4 2 14-6 23-17 23s-17-8-17-27Z" fill="#fff" fill-opacity=".22" stroke="${c}" stroke-width="5" stroke-linejoin="round"/>` +
        line("M88 108l-7-5", c, 5),
    ) + line("M122 116q6-4 12 0", c, 4.5),
  halfmoon: (c: string) =>
    [107, 149]
      .map(
        (x) =>
          `<path d="M${x - 16} 125h32c0 10-7 15-16 15s-16-5-16-15Z" fill="#fff" fill-opacity=".3" stroke="${c}" stroke-width="4" stroke-linejoin="round"/>`,
      )
      .join("") + line("M123 126q5-4 10 0", c, 4),
  beanie: (c: string) =>
    dot(128, 27, 13, light(c, 0.45)) +
    path("M75 88c0-36 22-56 53-56s53 20 53 56Z", c) +
    line("M103 40c-7 10-10 22-10 36M128 34v44M153 40c7 10 10 22 10 36", deep(c, 0.2), 4, faint(0.55)) +
    `<rect x="69" y="74" width="118" height="24" rx="12" fill="${light(c, 0.28)}"/>`,
  cap: (c: string) =>
    path("M77 90c-2-38 20-58 51-58s53 20 51 58Z", c) +
    path("M118 84c30-8 66-4 86 10 4 6-2 10-8 9-26-6-52-6-78-4Z", deep(c, 0.2)) +
    path("M128 32c16 8 22 28 20 54h-40c-2-26 4-46 20-54Z", light(c, 0.24)) +
    dot(128, 32, 5, deep(c, 0.2)),
  straw: (c: string) =>
    path("M84 76c0-34 18-48 44-48s44 14 44 48Z", c) +
    oval(128, 82, 82, 15, light(c, 0.2)) +
    path("M82 66c26 8 66 8 92 0l2 14c-28 8-68 8-96 0Z", "#d8503f"),
  beret: (c: string) =>
    path("M72 82c-14-28 10-52 58-52 42 0 66 18 62 38-4 18-92 26-120 14Z", c) +
    line("M134 32l4-12", deep(c, 0.15), 7) +
    sheen("M92 52c10-8 22-11 34-11", c),
  chef: () =>
    path("M86 88l-4-30c-16-6-16-32 6-34 6-20 34-22 42-8 14-12 38-4 38 12 18 4 18 26 2 30l-4 30Z", "#fbfaf6") +
    path("M84 74c28 8 60 8 88 0l-2 16H86Z", "#dfe3e6") +
    line("M108 60v-14M128 62V44M148 60v-14", "#dfe3e6", 4),
  hardhat: (c: string) =>
    path("M76 86c0-36 22-56 52-56s52 20 52 56Z", c) +
    path("M114 30c4-6 24-6 28 0l4 54h-36Z", light(c, 0.35)) +
    path("M66 84c0-8 124-8 124 0 4 10-8 12-14 11-30-5-66-5-96 0-6 1-18-1-14-11Z", deep(c, 0.12)),
  crown: (c: string) =>
    path("M82 80l-8-38 26 16 28-30 28 30 26-16-8 38c-28-8-64-8-92 0Z", c) +
    balls(
      [
        [74, 40, 6],
        [128, 26, 6],
        [182, 40, 6],
      ],
      light(c, 0.4),
    ) +
    dot(128, 66, 6, "#e0566b"),
  wreath: (c: string) =>
    [
      [78, 84],
      [90, 68],
      [106, 57],
      [128, 53],
      [150, 57],
      [166, 68],
      [178, 84],
    ]
      .map(([x, y], at) =>
        at % 2
          ? dot(x!, y!, 8, "#8fbf6b")
          : [0, 72, 144, 216, 288]
              .map((turn) =>
                dot(
                  Math.round(x! + 7 * Math.cos((turn * Math.PI) / 180)),
                  Math.round(y! + 7 * Math.sin((turn * Math.PI) / 180)),
                  5.5,
                  c,
                ),
              )
              .join("") + dot(x!, y!, 4.5, "#ffd166"),
      )
      .join(""),
  band: (c: string) => path("M80 91c12-25 84-25 96 0l3-12c-16-29-86-29-102 0Z", c) + dot(172, 80, 9, light(c, 0.4)),
  kerchief: (c: string) =>
    path("M75 90c-2-34 20-52 53-52s55 18 53 52c-30-18-76-18-106 0Z", c) +
    balls(
      [
        [96, 66, 4],
        [114, 54, 4],
        [136, 60, 4],
        [156, 54, 4],
        [164, 72, 4],
        [116, 72, 4],
      ],
      "#fff",
    ) +
    path("M176 84l24 6-14 18Z", deep(c, 0.15)),
  phones: (c: string) =>
    line("M72 116c-4-54 22-78 56-78s60 24 56 78", c, 9) +
    mirrored(`<rect x="60" y="102" width="22" height="40" rx="11" fill="${light(c, 0.25)}"/>`),
  muffs: (c: string) =>
    line("M76 106c0-46 22-66 52-66s52 20 52 66", "#f4f1ea", 7) +
    mirrored(
      balls(
        [
          [72, 122, 17],
          [66, 114, 8],
          [64, 128, 8],
          [76, 136, 8],
        ],
        c,
      ),
    ),
  ribbon: (c: string) =>
    path("M158 52l-26-14c-4 10-4 22 0 30ZM160 52l26-14c4 10 4 22 0 30Z", c) + dot(159, 53, 8, deep(c, 0.15)),
  flower: (c: string) =>
    [0, 72, 144, 216, 288]
      .map((turn) =>
        dot(
          Math.round(172 + 10 * Math.cos((turn * Math.PI) / 180)),
          Math.round(82 + 10 * Math.sin((turn * Math.PI) / 180)),
          8,
          c,
        ),
      )
      .join("") + dot(172, 82, 6, "#ffd166"),
  clip: (c: string) => line("M92 84l14-12M96 92l14-12", c, 6),
  goggles: (c: string) =>
    line("M76 78c30-14 74-14 104 0", deep(c, 0.3), 10) +
    [106, 150]
      .map(
        (x) =>
          `<circle cx="${x}" cy="70" r="17" fill="#a8dff0" stroke="${c}" stroke-width="7"/>` +
          line(`M${x - 8} 68q3-7 9-7`, "#fff", 4),
      )
      .join(""),
  helmet: (c: string) =>
    path("M72 92c-4-42 22-64 56-64s60 22 56 64c-34-14-78-14-112 0Z", c) +
    line("M104 74c0-18 4-30 10-38M128 70V34M152 74c0-18-4-30-10-38", deep(c, 0.35), 7) +
    mirrored(line("M81 92C79 128 92 156 112 171", deep(c, 0.45), 3.5)),
  hoops: (c: string) => mirrored(`<circle cx="78" cy="146" r="9" fill="none" stroke="${c}" stroke-width="4"/>`),
  studs: (c: string) => mirrored(dot(80, 143, 5.5, c)),
  drops: (c: string) => mirrored(path("M80 138c6 10 7 14 7 17a7 7 0 0 1-14 0c0-3 1-7 7-17Z", c)),
  freckles: (c: string) =>
    mirrored(
      balls(
        [
          [92, 133, 2.2],
          [99, 137, 2.2],
          [105, 132, 2.2],
        ],
        c,
      ),
    ),
  mole: (c: string) => dot(150, 143, 2.8, c),
  patch: () =>
    `<g transform="rotate(-18 158 136)"><rect x="146" y="131" width="24" height="10" rx="5" fill="#f7d6a8"/><rect x="154" y="131" width="8" height="10" fill="#e9b87c"/></g>`,
  wrinkles: (c: string) => mirrored(line("M88 128l-6 3M89 133l-5 5", c, 2.8)) + line("M112 88q16-4 32 0", c, 2.8),
  star: (c: string) => path("M160 126l3 7 7 1-5 5 1 7-6-3-6 3 1-7-5-5 7-1Z", c),
  aid: (c: string) => path("M176 112c12-2 16 10 12 22-2 6-8 8-10 4 4-8 4-14-2-18Z", c) + line("M180 136q2 8-6 8", c, 3),
  pale: (c: string) =>
    path(
      "M92 106c8-8 25-6 30 4 4 10 0 20-10 24-13 3-28-14-20-28ZM132 138c11-6 24-3 23 8-2 11-18 17-27 10-7-6-4-13 4-18ZM158 90c6-3 12 2 10 8-5 5-14 0-10-8Z",
      c,
      faint(0.7),
    ),
  pencil: (c: string) =>
    `<g transform="rotate(24 182 104)"><rect x="178" y="76" width="9" height="48" rx="2" fill="${c}"/><path d="M178 124h9l-4.5 10Z" fill="#f6deb8"/><rect x="178" y="72" width="9" height="8" rx="2" fill="#ef8a8a"/></g>`,
};
