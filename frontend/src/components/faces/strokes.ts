/**
 * Drawing functions for flat shapes without outlines. Light comes from the upper left, and a covered part gets one soft
 * shadow.
 */

const parts = (hex: string) => [1, 3, 5].map((at) => parseInt(hex.slice(at, at + 2), 16));

/** Mixes `share` of the second color into the first. */
export const mix = (a: string, b: string, share: number) => {
  const other = parts(b);
  const mixed = parts(a).map((value, at) => Math.round(value + (other[at]! - value) * share));
  return "#" + mixed.map((value) => value.toString(16).padStart(2, "0")).join("");
};
export const light = (color: string, share = 0.35) => mix(color, "#fffaf0", share);
export const deep = (color: string, share = 0.25) => mix(color, "#1b2340", share);
export const ink = "#2a2338";

export const path = (d: string, fill: string, more = "") => `<path d="${d}" fill="${fill}"${more && " " + more}/>`;
export const line = (d: string, stroke: string, width: number, more = "") =>
  `<path d="${d}" fill="none" stroke="${stroke}" stroke-width="${width}" stroke-linecap="round" stroke-linejoin="round"${more && " " + more}/>`;
export const dot = (x: number, y: number, r: number, fill: string, more = "") =>
  `<circle cx="${x}" cy="${y}" r="${r}" fill="${fill}"${more && " " + more}/>`;
export const oval = (x: number, y: number, rx: number, ry: number, fill: string, more = "") =>
  `<ellipse cx="${x}" cy="${y}" rx="${rx}" ry="${ry}" fill="${fill}"${more && " " + more}/>`;
export const box = (x: number, y: number, width: number, height: number, rx: number, fill: string, more = "") =>
  `<rect x="${x}" y="${y}" width="${width}" height="${height}" rx="${rx}" fill="${fill}"${more && " " + more}/>`;
export const faint = (share: number) => `opacity="${share}"`;

/** Groups shapes for an animation, whose name becomes the class. */
export const moving = (name: string, ...shapes: string[]) => `<g class="${name}">${shapes.join("")}</g>`;
/** Draws the shape twice, the second time mirrored to the other side of the face. */
export const mirrored = (shape: string) => `${shape}<g transform="matrix(-1 0 0 1 256 0)">${shape}</g>`;
export const turned = (degrees: number, x: number, y: number, shape: string) =>
  `<g transform="rotate(${degrees} ${x} ${y})">${shape}</g>`;

/** Highlight on a round shape. */
export const sheen = (d: string, c: string) => line(d, light(c, 0.28), 6, faint(0.7));
export const balls = (at: [number, number, number][], c: string) => at.map(([x, y, r]) => dot(x, y, r, c)).join("");

const grounds = {
  sun: (c: string) => dot(128, 126, 100, c),
  hill: (c: string) => path("M0 176c44-54 92-66 140-46s82 12 116-26v152H0Z", c),
  arch: (c: string) => path("M34 256V124a94 94 0 0 1 188 0v132Z", c),
  wave: (c: string) => path("M0 92c40-34 84-34 128 0s88 34 128 0v164H0Z", c),
  corner: (c: string) => dot(206, 54, 112, c),
  leaf: (c: string) => path("M20 236C20 110 110 20 236 20c0 126-90 216-216 216Z", c),
};
export type Ground = keyof typeof grounds;

/** Background with one large shape in quiet colors, so that a page of portraits looks calm. */
export const ground = (accent: string, shape: Ground = "sun") =>
  `<rect width="256" height="256" fill="${light(accent, 0.62)}"/>${grounds[shape](light(accent, 0.36))}`;
