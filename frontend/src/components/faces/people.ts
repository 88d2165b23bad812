import { beards, eyes, heads, mouths, noses } from "./features.ts";
import { hair, type Look } from "./hair.ts";
import { deep, dot, faint, type Ground, ground, line, mirrored, mix, moving, oval, path } from "./strokes.ts";
import { clothes, things } from "./wardrobe.ts";

type Parts = Record<string, (...colors: string[]) => string>;
/** The name of a part, followed by its colors. */
type ChosenPart<T extends Parts> = [keyof T, ...string[]];

export interface Person {
  skin: string;
  head?: keyof typeof heads;
  hair: [keyof typeof hair, string];
  eyes?: keyof typeof eyes;
  eyeColor?: string;
  mouth?: keyof typeof mouths;
  nose?: keyof typeof noses;
  brows?: string;
  beard?: [keyof typeof beards, string];
  wear: ChosenPart<typeof clothes>;
  /** In drawing order. */
  with?: ChosenPart<typeof things>[];
  ground?: Ground;
  /** Scale. Children are smaller. */
  size?: number;
}

const put = <T extends Parts>(parts: T, [name, ...colors]: ChosenPart<T>) => parts[name]!(...colors);

const onSkin = new Set<keyof typeof things>(["freckles", "mole", "wrinkles", "pale"]);
const hidesEars = new Set<keyof typeof hair>(["bob", "straight", "scarf", "waves", "lob", "braids", "plait", "shag"]);
const speaksItself = new Set<keyof typeof beards>(["full", "long"]);
const aroundMouth = new Set<keyof typeof beards>(["moustache", "curled", "goatee"]);

const ears = (skin: string, shade: string) => mirrored(dot(80, 124, 11, skin) + dot(80, 125, 5.5, shade, faint(0.6)));

const neck = (skin: string) =>
  path("M110 156h36v36c0 12-36 12-36 0Z", skin) +
  path("M110 162c10 14 26 14 36 0v8c-8 13-28 13-36 0Z", mix(skin, "#8d3527", 0.28));

function face(who: Person, isDark: boolean): string {
  const beard = who.beard ? beards[who.beard[0]](who.beard[1]) : "";
  const isOverMouth = who.beard !== undefined && aroundMouth.has(who.beard[0]);
  const speaks = who.beard === undefined || !speaksItself.has(who.beard[0]);
  return [
    isOverMouth ? "" : beard,
    noses[who.nose ?? "curve"](mix(who.skin, "#a8432f", 0.22)),
    mirrored(oval(97, 139, 9.5, 6, isDark ? "#c9503f" : "#ef7d6b", faint(isDark ? 0.4 : 0.5))),
    line("M98 103q9-6 18-2M140 101q9-4 18 2", who.brows ?? deep(who.hair[1], 0.2), 4.6),
    moving("blink", eyes[who.eyes ?? "round"](who.eyeColor)),
    speaks ? mouths[who.mouth ?? "smile"](isDark ? "#5d2320" : "#8c3b34") : "",
    isOverMouth ? beard : "",
  ].join("");
}

export function person(accent: string, who: Person): string {
  const { skin, size = 1.24 } = who;
  const [style, color] = who.hair;
  const cut: Look = hair[style](color);
  const carried = who.with ?? [];
  const skinDeep = carried.filter(([name]) => onSkin.has(name));
  const worn = carried.filter(([name]) => !onSkin.has(name));
  const head = [
    hidesEars.has(style) ? "" : ears(skin, mix(skin, "#a8432f", 0.22)),
    path(heads[who.head ?? "soft"], skin),
    ...skinDeep.map((thing) => put(things, thing)),
    face(who, parseInt(skin.slice(1, 3), 16) < 190),
    cut.front ?? "",
    ...worn.map((thing) => put(things, thing)),
  ];
  return (
    ground(accent, who.ground) +
    `<g transform="translate(128 ${size > 1.2 ? 134 : 140}) scale(${size}) translate(-128 -122)">` +
    (cut.back ? moving("sway", cut.back) : "") +
    neck(skin) +
    put(clothes, who.wear) +
    (cut.fore ?? "") +
    moving("sway", ...head) +
    "</g>"
  );
}
