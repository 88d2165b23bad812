import { personas, pictures } from "./catalogue.ts";

const faces = new Map([
  ...Object.entries(personas).map(([id, face]) => [`v3-${id}`, face] as const),
  ...Object.entries(pictures),
]);

/** All built-in values of an agent's `avatar`. */
export const allFaces = [...faces.keys()].sort((a, b) => Number(b.startsWith("v3-")) - Number(a.startsWith("v3-")));

const nameOf = (avatar = "") => (faces.has(avatar) ? avatar : "zozeva");

export const accentOf = (avatar: string | undefined) => faces.get(nameOf(avatar))![0];

const drawn = new Map<string, string>();

/** Returns the SVG shapes of a face. Unknown names get the default face, Zozeva. */
export function shapesOf(avatar?: string): string {
  const name = nameOf(avatar);
  const known = drawn.get(name);
  if (known) return known;
  const [accent, draw] = faces.get(name)!;
  const shapes = draw(accent);
  drawn.set(name, shapes);
  return shapes;
}

/** Returns a random face that is not in `worn`, or any face if all are taken. */
export function unusedFace(worn: (string | undefined)[]): string {
  const free = allFaces.filter((face) => !worn.includes(face));
  const choice = free.length > 0 ? free : allFaces;
  return choice[Math.floor(Math.random() * choice.length)]!;
}

const motion = `<style>@media (prefers-reduced-motion:no-preference){
.sway{animation:sway 5s ease-in-out infinite;transform-origin:128px 200px}.blink{animation:blink 5s infinite;transform-box:fill-box;transform-origin:50% 50%}
.glow{animation:glow 5s ease-in-out infinite}.ear{animation:ear 5s infinite;transform-box:fill-box;transform-origin:50% 90%}
.squash{animation:squash 5s ease-in-out infinite;transform-origin:128px 234px}.turn{animation:turn 40s linear infinite;transform-origin:128px 128px}}
@keyframes sway{0%,100%{transform:none}30%{transform:rotate(-2deg) translateY(2px)}65%{transform:rotate(2.5deg)}}
@keyframes blink{0%,46%,50%,92%,96%,100%{transform:none}48%,94%{transform:scaleY(.15)}}
@keyframes glow{50%{opacity:.45}}@keyframes ear{0%,70%,76%,82%,100%{transform:none}73%,79%{transform:rotate(-9deg)}}
@keyframes squash{0%,100%{transform:none}25%{transform:scale(1.03,.96)}55%{transform:scale(.98,1.03)}}
@keyframes turn{to{transform:rotate(360deg)}}</style>`;

/** Returns a face as an SVG file. Animated ones use as much CPU time as a video. */
export const faceFile = (avatar: string | undefined, moves: boolean) =>
  `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 256 256">${moves ? motion : ""}${shapesOf(avatar)}</svg>`;
