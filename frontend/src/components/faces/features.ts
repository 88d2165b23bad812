import { deep, dot, faint, ink, light, line, mirrored, oval, path } from "./strokes.ts";

export const heads = {
  soft: "M80 108c0-36 22-56 48-56s48 20 48 56c0 38-20 64-48 64s-48-26-48-64Z",
  round: "M76 112c0-38 22-60 52-60s52 22 52 60c0 36-22 59-52 59s-52-23-52-59Z",
  long: "M83 104c0-34 20-54 45-54s45 20 45 54c0 46-18 74-45 74s-45-28-45-74Z",
  square: "M80 104c0-34 20-54 48-54s48 20 48 54v22c0 30-18 47-48 47s-48-17-48-47Z",
  heart: "M79 106c0-36 22-56 49-56s49 20 49 56c0 30-22 69-49 69s-49-39-49-69Z",
};

const left = 108;
const right = 148;
const each = (draw: (x: number, side: -1 | 1) => string) => draw(left, -1) + draw(right, 1);

export const eyes = {
  round: (c = ink) => each((x) => oval(x, 120, 6.6, 8.2, c) + dot(x - 2.4, 117, 2.5, "#fff")),
  dots: (c = ink) => each((x) => dot(x, 121, 5.4, c) + dot(x - 1.7, 119, 1.8, "#fff")),
  happy: (c = ink) => each((x) => line(`M${x - 8} 123q8-11 16 0`, c, 5)),
  lashes: (c = ink) =>
    each(
      (x, side) =>
        oval(x, 121, 6.6, 8, c) +
        dot(x - 2.4, 118, 2.5, "#fff") +
        line(`M${x + side * 5} 115l${side * 5}-4M${x + side * 6} 120l${side * 6}-2`, c, 2.8),
    ),
  wide: (c = ink) => each((x) => oval(x, 120, 11, 12, "#fff") + dot(x + 1, 121, 7, c) + dot(x - 1.5, 118, 2.6, "#fff")),
  calm: (c = ink) =>
    each(
      (x) =>
        path(`M${x - 7} 120q7-7 14 0c0 6-3 9-7 9s-7-3-7-9Z`, c) +
        dot(x - 2, 121, 2.2, "#fff") +
        line(`M${x - 9} 119q9-9 18 0`, c, 3.4),
    ),
  wink: (c = ink) => oval(left, 120, 6.6, 8.2, c) + dot(left - 2.4, 117, 2.5, "#fff") + line("M140 122q8-9 16 0", c, 5),
  almond: (c = ink) =>
    each(
      (x, side) =>
        path(`M${x - 9} 122q9-13 18 0q-9 8-18 0Z`, "#fff") +
        dot(x, 120, 5.4, c) +
        dot(x - 1.6, 118, 1.8, "#fff") +
        line(`M${x - side * 8} 121q${side * 6}-8 ${side * 18}-3`, c, 3.6),
    ),
};

export const mouths = {
  smile: (c: string) => line("M116 148q12 10 24 0", c, 4.6),
  soft: (c: string) => line("M119 150q9 6 18 0", c, 4.6),
  side: (c: string) => line("M117 149q14 7 23-5", c, 4.6),
  wide: (c: string) => line("M109 145q19 18 38 0", c, 4.8),
  laugh: () =>
    path("M112 144h32c0 12-7 19-16 19s-16-7-16-19Z", "#7c2f3c") +
    path("M118 144h20v3a3 3 0 0 1-3 3h-14a3 3 0 0 1-3-3Z", "#fff") +
    path("M118.5 159a10 6 0 0 1 19 0a16 16 0 0 1-19 0Z", "#ee8a83"),
  grin: () =>
    path("M110 145q18 5 36 0c-1 11-8 16-18 16s-17-5-18-16Z", "#fff") + line("M110 145q18 5 36 0", "#8c3b34", 3.6),
  oh: () => oval(128, 151, 6.5, 7.5, "#7c2f3c") + oval(128, 155, 4, 2.6, "#ee8a83"),
  gap: () =>
    path("M111 144h34c0 12-8 18-17 18s-17-6-17-18Z", "#7c2f3c") +
    path("M117 144h9.5v6h-6q-3 0-3.5-6ZM129.5 144h9.5q-.5 6-3.5 6h-6Z", "#fff"),
  lips: (c: string) =>
    path("M111 146q9-5 17-1q8-4 17 1q-17 19-34 0Z", c) + line("M112 146.5q16 7 32 0", deep(c, 0.3), 2.4),
  tongue: (c: string) => path("M122 151h13v5a6.5 6.5 0 0 1-13 0Z", "#ee7f86") + line("M114 147q14 9 28 0", c, 4.6),
};

export const noses = {
  curve: (c: string) => line("M126 127q-5 9 3 9", c, 4),
  button: (c: string) => oval(128, 134, 6, 4.5, c, faint(0.75)),
  long: (c: string) => line("M127 116q-3 14-6 18q2 5 9 3", c, 4),
  broad: (c: string) => line("M119 135q3 5 9 2q6 3 9-2", c, 4),
  tip: (c: string) => line("M124 134q4 4 8 0", c, 4),
};

export const beards = {
  full: (c: string) =>
    path("M79 112c3 17 8 24 18 26 8-7 19-9 31-9s23 2 31 9c10-2 15-9 18-26 6 46-15 76-49 76s-55-30-49-76Z", c) +
    path("M114 150h28c0 10-6 16-14 16s-14-6-14-16Z", "#7c2f3c") +
    path("M118 150h20v3a3 3 0 0 1-3 3h-14a3 3 0 0 1-3-3Z", "#fff") +
    path("M98 152c3-15 18-20 30-12 12-8 27-3 30 12-11 5-23 4-30-2-7 6-19 7-30 2Z", light(c, 0.2)),
  long: (c: string) =>
    path("M79 112c3 17 9 25 19 26 8-6 19-8 30-8s22 2 30 8c10-1 16-9 19-26 8 54 2 100-49 124-51-24-57-70-49-124Z", c) +
    line("M108 182c2 14 7 26 14 34M148 180c-1 12-5 22-10 30", deep(c, 0.2), 4, faint(0.4)) +
    line("M117 153q11 8 22 0", "#8c3b34", 5) +
    path("M96 150c4-14 20-18 32-10 12-8 28-4 32 10-12 5-25 4-32-3-7 7-20 8-32 3Z", light(c, 0.25)),
  stubble: (c: string) =>
    path(
      "M81 118c6 18 14 22 22 22 7-3 16-4 25-4s18 1 25 4c8 0 16-4 22-22 1 34-18 55-47 55s-48-21-47-55Z",
      c,
      faint(0.28),
    ),
  moustache: (c: string) => path("M100 147c3-13 17-16 28-8 11-8 25-5 28 8-10 4-22 3-28-3-6 6-18 7-28 3Z", c),
  curled: (c: string) =>
    path(
      "M128 138c-8-5-17-3-21 4-4 6-12 6-15 0-1 11 8 17 18 14 8-2 14-6 18-10 4 4 10 8 18 10 10 3 19-3 18-14-3 6-11 6-15 0-4-7-13-9-21-4Z",
      c,
    ),
  goatee: (c: string) =>
    path("M112 160c4-4 28-4 32 0 2 14-6 24-16 24s-18-10-16-24Z", c) + line("M112 143q8-5 16-1q8-4 16 1", c, 5.5),
  sides: (c: string) => mirrored(path("M79 104c4 20 10 30 20 36-2 8-6 12-10 12-8-12-12-28-10-48Z", c)),
  chin: (c: string) =>
    path("M79 110c2 30 14 46 30 48 6-5 32-5 38 0 16-2 28-18 30-48 8 44-14 78-49 78s-57-34-49-78Z", c),
};
