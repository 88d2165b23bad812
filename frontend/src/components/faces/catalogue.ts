import { animal, bird, robot } from "./creatures.ts";
import { person } from "./people.ts";
import * as one from "./singles.ts";

type Draw = (accent: string) => string;

// Natural colors for skin and hair. Bright ones are used for the background and the clothes.
const ivory = "#fbdcc4";
const peach = "#f6c7a3";
const sand = "#efb48c";
const honey = "#dfa070";
const amber = "#c98a5c";
const bronze = "#a86c45";
const umber = "#8a5638";
const night = "#6b4029";
const black = "#2b2430";
const dark = "#4a2f2a";
const brown = "#7a3b2e";
const chestnut = "#8f5130";
const ginger = "#c9622e";
const blond = "#e8b85a";
const ash = "#b89a74";
const grey = "#a9adb8";
const white = "#ece9e4";

/**
 * Faces by id, in the order in which they are offered. Compare a new one with the sheet of all faces: no two may look
 * alike.
 */
export const personas: Record<string, [accent: string, draw: Draw]> = {
  "01-tiko": ["#53e0cc", (c) => robot(c, { shell: "#f6fbf7", head: "round" })],
  "02-pixel": [
    "#b59cf2",
    (c) =>
      robot(c, {
        shell: "#fbf8ff",
        screen: "#2c2360",
        lamp: "#ffd166",
        head: "tv",
        eyes: "dots",
        top: "two",
        sides: "none",
        ground: "hill",
      }),
  ],
  "03-atlas": [
    "#f2a65c",
    (c) =>
      robot(c, {
        shell: "#ffe9cc",
        screen: "#4a2c2a",
        lamp: "#ffb45c",
        head: "box",
        eyes: "rings",
        top: "bolt",
        sides: "bolts",
        ground: "corner",
      }),
  ],
  "04-circuit": [
    "#a5cf5c",
    (c) =>
      robot(c, {
        shell: "#e9f0c4",
        screen: "#2f4a24",
        lamp: "#d4f08a",
        head: "egg",
        eyes: "dots",
        top: "leaf",
        sides: "none",
        ground: "wave",
      }),
  ],
  "05-nova": [
    "#f28cae",
    (c) =>
      robot(c, {
        shell: "#ef7f9f",
        screen: "#4b1f3f",
        lamp: "#ffe1ea",
        head: "dome",
        eyes: "arcs",
        top: "propeller",
        sides: "fins",
        ground: "arch",
      }),
  ],
  "06-kitsu": ["#f2935c", one.fox],
  "07-noct": [
    "#8f86d9",
    (c) =>
      bird(c, {
        feathers: "#6c5a8e",
        face: "#efe6f7",
        beak: "small",
        crest: "ears",
        crestColor: "#55467a",
        look: { eyes: "big", y: 114, apart: 33 },
        ground: "arch",
      }),
  ],
  "08-mochi": ["#f4a9b8", one.riceCake],
  "09-kip": ["#a9d977", one.frog],
  "10-nora": [
    "#6fc3c9",
    (c) =>
      person(c, {
        skin: bronze,
        head: "round",
        hair: ["buns", black],
        eyes: "lashes",
        mouth: "grin",
        wear: ["dungarees", "#3a6ea5", "#ffd166"],
        with: [["freckles", "#7a4026"]],
        ground: "wave",
      }),
  ],
  "11-pip": [
    "#ffd24f",
    (c) =>
      bird(c, {
        feathers: "#ffd44d",
        face: "#ffeaa0",
        beak: "small",
        crest: "tuft",
        crestColor: "#f5b22f",
        wear: ["bow", "#3a8fcc"],
        ground: "hill",
      }),
  ],
  "12-sol": ["#ffb84d", one.sun],
  "13-luna": ["#6f7fc9", one.moon],
  "14-teo": [
    "#e98f6c",
    (c) =>
      person(c, {
        skin: honey,
        hair: ["mop", dark],
        eyes: "wink",
        mouth: "gap",
        nose: "button",
        wear: ["stripes", "#fff6e6", "#d8503f"],
        with: [["patch"]],
        size: 1.14,
        ground: "sun",
      }),
  ],
  "15-bruno": [
    "#b98d6b",
    (c) =>
      animal(c, {
        fur: "#8d5f42",
        second: "#e6c7a1",
        ears: "bear",
        muzzle: "soft",
        wear: ["tie", "#d8503f"],
        ground: "arch",
      }),
  ],
  "16-nimbus": ["#9cc9ee", one.cloud],
  "17-prism": ["#c3a6f5", one.crystal],
  "18-mira": [
    "#8fb7f0",
    (c) =>
      person(c, {
        skin: peach,
        hair: ["bob", brown],
        wear: ["jumper", "#eaa733"],
        with: [["glasses", "#234a63"]],
        ground: "arch",
      }),
  ],
  "19-reno": [
    "#7ccfb0",
    (c) =>
      person(c, {
        skin: amber,
        head: "square",
        hair: ["quiff", black],
        beard: ["stubble", black],
        mouth: "side",
        wear: ["jacket", "#2f4a5c", "#f6f1e6"],
        ground: "corner",
      }),
  ],
  "20-nela": [
    "#f5a08c",
    (c) =>
      person(c, {
        skin: ivory,
        head: "heart",
        hair: ["braids", ginger],
        eyes: "round",
        mouth: "wide",
        wear: ["dots", "#2f8f83", "#fff3d6"],
        with: [["freckles", "#d88a5c"]],
        ground: "sun",
      }),
  ],
  "21-oskar": [
    "#a9b8c9",
    (c) =>
      person(c, {
        skin: peach,
        head: "long",
        hair: ["tufts", white],
        eyes: "happy",
        brows: grey,
        beard: ["moustache", white],
        nose: "long",
        wear: ["bow", "#6b4a3a", "#d8503f"],
        with: [["wrinkles", "#d99a78"]],
        ground: "hill",
      }),
  ],
  "22-kira": [
    "#f27f7f",
    (c) =>
      person(c, {
        skin: night,
        hair: ["locs", black],
        eyes: "almond",
        mouth: "lips",
        nose: "broad",
        wear: ["roll", "#f2b134"],
        with: [["hoops", "#ffd166"]],
        ground: "leaf",
      }),
  ],
  "23-boris": [
    "#8ccf9a",
    (c) =>
      person(c, {
        skin: sand,
        hair: ["none", "#a8552c"],
        eyes: "happy",
        beard: ["full", "#a8552c"],
        wear: ["jumper", "#3a6ea5"],
        with: [["beanie", "#d8503f"]],
        ground: "sun",
      }),
  ],
  "24-rune": ["#e88a7d", one.mushroom],
  "25-aster": ["#8fa8f0", one.star],
  "26-bolt": ["#f0c95a", one.bulb],
  "27-ofelie": [
    "#cf9be0",
    (c) =>
      person(c, {
        skin: peach,
        head: "soft",
        hair: ["perm", white],
        eyes: "happy",
        mouth: "smile",
        wear: ["beads", "#7a4f8f", "#f2c14e"],
        with: [
          ["cateye", "#b03a78"],
          ["wrinkles", "#d99a78"],
        ],
        ground: "leaf",
      }),
  ],
  "28-orbit": ["#8d8fd9", one.planet],
  "29-mimo": ["#86cfe0", one.axolotl],
  "30-vesper": ["#9a86cf", one.bat],
  "31-spock": ["#c9b27c", one.hedgehog],
  "32-harry": [
    "#e0785c",
    (c) =>
      animal(c, {
        fur: "#c4552f",
        second: "#fff1e0",
        dark: "#45231f",
        face: "wide",
        ears: "cat",
        earColor: "#c4552f",
        muzzle: "dot",
        marks: [
          ["cheeks", "#fff1e0"],
          ["stripes", "#8e3a22"],
        ],
        ground: "leaf",
        wear: ["bells", "#2f8f83"],
      }),
  ],
  "33-hermione": [
    "#7fb3e6",
    (c) =>
      bird(c, {
        feathers: "#34435c",
        face: "#fbfcfd",
        beak: "small",
        look: { cheeks: "#f58ea2" },
        wear: ["scarf", "#e0566b"],
        ground: "hill",
      }),
  ],
  "34-vader": ["#9fd6a0", one.cactus],
  "35-grogu": [
    "#9ab8c4",
    (c) =>
      animal(c, {
        fur: "#a5705a",
        second: "#e8c7ad",
        face: "pear",
        ears: "none",
        muzzle: "tusks",
        look: { y: 112, apart: 27 },
        wear: ["bow", "#2f6f8f"],
        ground: "wave",
      }),
  ],
  "36-gandalf": [
    "#f2c572",
    (c) =>
      animal(c, {
        fur: "#f3c566",
        second: "#fff0cb",
        face: "long",
        ears: "leaf",
        muzzle: "long",
        marks: [["spots", "#c47f3a"]],
        horns: ["ossicones", "#f3c566"],
        look: { y: 104, apart: 36 },
        ground: "corner",
      }),
  ],
  "37-legolas": [
    "#a8c98a",
    (c) =>
      animal(c, {
        fur: "#9c8468",
        second: "#ead9bd",
        ears: "none",
        muzzle: "soft",
        muzzleColor: "#d9c3a0",
        marks: [
          ["heart", "#ead9bd"],
          ["patches", "#7a5d47"],
        ],
        look: { eyes: "happy" },
        before: ["tuft", "#7a5d47"],
        ground: "leaf",
      }),
  ],
  "38-naruto": ["#7fcfc4", one.octopus],
  "39-sailor": [
    "#d9a377",
    (c) =>
      animal(c, {
        fur: "#b87a4b",
        second: "#f5e0c3",
        face: "long",
        ears: "leaf",
        muzzle: "long",
        marks: [],
        horns: ["antlers", "#6f4a33"],
        wear: ["scarf", "#b03a48"],
        look: { y: 106, apart: 35 },
        ground: "arch",
      }),
  ],
  "40-goku": [
    "#a6b4c9",
    (c) =>
      animal(c, {
        fur: "#9aa5b4",
        second: "#eef1f5",
        dark: "#37394a",
        ears: "koala",
        muzzle: "koala",
        look: { apart: 40 },
        ground: "leaf",
      }),
  ],
  "41-viktor": [
    "#f0b86e",
    (c) =>
      person(c, {
        skin: umber,
        head: "square",
        hair: ["flat", black],
        mouth: "laugh",
        nose: "broad",
        wear: ["tie", "#7b3f52", "#f2b134"],
        with: [["frames", "#2a2338"]],
        ground: "corner",
      }),
  ],
  "42-ema": [
    "#f59fb4",
    (c) =>
      person(c, {
        skin: ivory,
        hair: ["lob", "#f07fa0"],
        eyes: "lashes",
        mouth: "tongue",
        wear: ["hoodie", "#4d4a78", "#ffffff"],
        with: [["studs", "#ffd166"]],
        ground: "wave",
      }),
  ],
  "43-leona": [
    "#e6b35c",
    (c) =>
      person(c, {
        skin: honey,
        head: "heart",
        hair: ["waves", chestnut],
        eyes: "almond",
        mouth: "laugh",
        wear: ["robe", "#b5483a", "#ffe2b0"],
        ground: "sun",
      }),
  ],
  "44-jonas": [
    "#8fd0a5",
    (c) =>
      person(c, {
        skin: sand,
        head: "round",
        hair: ["bowl", blond],
        eyes: "dots",
        mouth: "oh",
        nose: "button",
        wear: ["dungarees", "#b5483a", "#f6eddc"],
        size: 1.12,
        ground: "hill",
      }),
  ],
  "45-zora": [
    "#8cb6d9",
    (c) =>
      person(c, {
        skin: bronze,
        hair: ["scarf", "#2f8f9c"],
        eyes: "lashes",
        mouth: "wide",
        wear: ["jacket", "#25495c", "#f6f1e6"],
        brows: "#3a2a2c",
        ground: "arch",
      }),
  ],
  "46-david": [
    "#9cc27c",
    (c) =>
      person(c, {
        skin: peach,
        head: "long",
        hair: ["tousled", brown],
        eyes: "calm",
        beard: ["goatee", brown],
        wear: ["scarf", "#59634a", "#f2b134"],
        ground: "leaf",
      }),
  ],
  "47-filip": [
    "#7db7f2",
    (c) =>
      person(c, {
        skin: umber,
        head: "round",
        hair: ["twists", black],
        eyes: "wide",
        mouth: "gap",
        nose: "broad",
        wear: ["stripes", "#f6f1e6", "#3566b8"],
        size: 1.14,
        ground: "sun",
      }),
  ],
  "48-alma": [
    "#d9a0c9",
    (c) =>
      person(c, {
        skin: sand,
        head: "soft",
        hair: ["bun", grey],
        eyes: "round",
        mouth: "smile",
        wear: ["apron", "#f6eddc", "#b5486f"],
        with: [
          ["halfmoon", "#7b5a3a"],
          ["wrinkles", "#c98a62"],
        ],
        ground: "arch",
      }),
  ],
  "49-samuel": [
    "#f0957a",
    (c) =>
      person(c, {
        skin: night,
        head: "soft",
        hair: ["none", black],
        eyes: "happy",
        beard: ["chin", black],
        mouth: "grin",
        wear: ["roll", "#2f8f83"],
        ground: "hill",
      }),
  ],
  "50-hanka": [
    "#a1d6cf",
    (c) =>
      person(c, {
        skin: peach,
        head: "round",
        hair: ["pixie", grey],
        eyes: "round",
        mouth: "wide",
        wear: ["beads", "#31556b", "#f27f6f"],
        with: [["drops", "#f27f6f"]],
        ground: "corner",
      }),
  ],
  "51-rafik": [
    "#e3b27f",
    (c) =>
      person(c, {
        skin: amber,
        hair: ["turban", "#3d7f9c"],
        beard: ["full", dark],
        eyes: "round",
        wear: ["shirt", "#f3e7d3", "#ffffff"],
        ground: "sun",
      }),
  ],
  "52-yuki": [
    "#c9a5f0",
    (c) =>
      person(c, {
        skin: peach,
        head: "heart",
        hair: ["straight", black],
        eyes: "calm",
        mouth: "soft",
        nose: "tip",
        wear: ["hoodie", "#f0cf6b", "#5c4a8f"],
        with: [["phones", "#5c4a8f"]],
        ground: "hill",
      }),
  ],
  "53-zeus": [
    "#8fc4e8",
    (c) =>
      person(c, {
        skin: sand,
        head: "round",
        hair: ["short", ginger],
        mouth: "gap",
        wear: ["hoodie", "#3f8f6b", "#ffffff"],
        with: [
          ["freckles", "#c9743f"],
          ["cap", "#e0566b"],
        ],
        size: 1.16,
        ground: "wave",
      }),
  ],
  "54-poseidon": [
    "#f2b7a0",
    (c) =>
      person(c, {
        skin: honey,
        head: "round",
        hair: ["bob", black],
        eyes: "happy",
        mouth: "laugh",
        wear: ["apron", "#fbfaf6", "#d8503f"],
        with: [["chef"]],
        ground: "corner",
      }),
  ],
  "55-hades": [
    "#b8a6e0",
    (c) =>
      person(c, {
        skin: umber,
        hair: ["perm", grey],
        eyes: "round",
        mouth: "lips",
        nose: "broad",
        wear: ["beads", "#a33f5c", "#fff6e0"],
        with: [
          ["glasses", "#f2c14e"],
          ["wrinkles", "#6b4029"],
        ],
        ground: "arch",
      }),
  ],
  "56-apollo": [
    "#f2d06b",
    (c) =>
      person(c, {
        skin: ivory,
        head: "square",
        hair: ["back", blond],
        eyes: "calm",
        beard: ["sides", blond],
        mouth: "side",
        wear: ["shirt", "#4d6fa5", "#ffffff"],
        ground: "leaf",
      }),
  ],
  "57-zozeva-god": [
    "#8fcfb0",
    (c) =>
      person(c, {
        skin: amber,
        hair: ["waves", dark],
        eyes: "lashes",
        mouth: "smile",
        wear: ["robe", "#f6eddc", "#2f8f83"],
        with: [["wreath", "#f58ea2"]],
        ground: "hill",
      }),
  ],
  "58-hestia": [
    "#f08f6b",
    (c) =>
      person(c, {
        skin: peach,
        head: "soft",
        hair: ["plait", ash],
        eyes: "happy",
        mouth: "soft",
        wear: ["roll", "#b5483a"],
        with: [["mole", "#8c5a44"]],
        ground: "sun",
      }),
  ],
  "59-lara": [
    "#7fc9dc",
    (c) =>
      person(c, {
        skin: sand,
        head: "heart",
        hair: ["tail", blond],
        eyes: "round",
        mouth: "grin",
        wear: ["stripes", "#31556b", "#f6f1e6"],
        ground: "leaf",
      }),
  ],
  "60-maya": [
    "#f2a34f",
    (c) =>
      person(c, {
        skin: bronze,
        head: "soft",
        hair: ["side", black],
        eyes: "almond",
        mouth: "side",
        wear: ["dots", "#8f3f78", "#f7c96b"],
        with: [["flower", "#f27f6f"]],
        ground: "wave",
      }),
  ],
  "61-elina": [
    "#a8b8f2",
    (c) =>
      person(c, {
        skin: ivory,
        head: "long",
        hair: ["straight", white],
        eyes: "lashes",
        brows: ash,
        mouth: "lips",
        wear: ["jacket", "#4653a0", "#ffffff"],
        ground: "corner",
      }),
  ],
  "62-nela": [
    "#c6d36b",
    (c) =>
      person(c, {
        skin: honey,
        head: "round",
        hair: ["mop", chestnut],
        eyes: "wide",
        mouth: "laugh",
        wear: ["jumper", "#5d8a45"],
        with: [["band", "#f2705f"]],
        size: 1.15,
        ground: "hill",
      }),
  ],
  "63-aphrodite": [
    "#f29fa0",
    (c) =>
      person(c, {
        skin: night,
        head: "heart",
        hair: ["crop", "#d9a441"],
        eyes: "lashes",
        mouth: "lips",
        nose: "broad",
        brows: "#2b2430",
        wear: ["beads", "#f3e7d3", "#2f8f83"],
        with: [["hoops", "#f2c14e"]],
        ground: "sun",
      }),
  ],
  "64-artemis": [
    "#98c98f",
    (c) =>
      person(c, {
        skin: peach,
        hair: ["shag", "#5b4a42"],
        eyes: "calm",
        mouth: "wide",
        wear: ["scarf", "#6a5a3f", "#7cb05c"],
        with: [["straw", "#e8c069"]],
        ground: "leaf",
      }),
  ],
  "65-persephone": [
    "#d2a1d9",
    (c) =>
      person(c, {
        skin: amber,
        head: "soft",
        hair: ["curls", "#6d3150"],
        eyes: "happy",
        mouth: "wide",
        wear: ["shirt", "#fff3e2", "#b5486f"],
        with: [["studs", "#b5486f"]],
        ground: "arch",
      }),
  ],
  "66-ada": [
    "#b9a27f",
    (c) =>
      person(c, {
        skin: ivory,
        head: "soft",
        hair: ["plait", blond],
        eyes: "calm",
        mouth: "soft",
        wear: ["jacket", "#4f5d75", "#f3e7d3"],
        with: [
          ["ribbon", "#b5483a"],
          ["glasses", "#4f5d75"],
        ],
        ground: "arch",
      }),
  ],
  "67-hokuto": [
    "#e8a58a",
    (c) =>
      person(c, {
        skin: peach,
        head: "long",
        hair: ["bun", black],
        eyes: "almond",
        mouth: "soft",
        nose: "tip",
        beard: ["goatee", black],
        wear: ["robe", "#39496b", "#e8d9b8"],
        ground: "wave",
      }),
  ],
  "68-blahoslav": [
    "#a8a0c2",
    (c) =>
      person(c, {
        skin: sand,
        head: "square",
        hair: ["bun", grey],
        eyes: "happy",
        beard: ["long", grey],
        wear: ["jumper", "#6b2f3f"],
        with: [["frames", "#3b3442"]],
        ground: "corner",
      }),
  ],
  "69-amos": [
    "#cdb06b",
    (c) =>
      person(c, {
        skin: honey,
        head: "soft",
        hair: ["receding", dark],
        eyes: "calm",
        beard: ["curled", dark],
        mouth: "soft",
        wear: ["bow", "#2f3f4f", "#b5483a"],
        with: [["halfmoon", "#c9a14a"]],
        ground: "hill",
      }),
  ],
  "70-izabela": [
    "#d98f8f",
    (c) =>
      person(c, {
        skin: peach,
        head: "heart",
        hair: ["locs", black],
        eyes: "lashes",
        mouth: "wide",
        wear: ["robe", "#2f6f5c", "#f2c14e"],
        with: [["crown", "#f2c14e"]],
        ground: "arch",
      }),
  ],
  "71-wolfram": [
    "#92b6c9",
    (c) =>
      person(c, {
        skin: ivory,
        head: "round",
        hair: ["tousled", ginger],
        eyes: "happy",
        beard: ["sides", ginger],
        mouth: "smile",
        wear: ["scarf", "#3f5f73", "#f2705f"],
        ground: "sun",
      }),
  ],
  "72-lara-croft": [
    "#a5c9b8",
    (c) =>
      animal(c, {
        fur: "#f7f3ea",
        second: "#fffdfa",
        dark: "#5b5360",
        face: "pear",
        ears: "rabbit",
        muzzle: "dot",
        look: { apart: 30 },
        wear: ["bow", "#f2705f"],
        ground: "hill",
      }),
  ],
  "73-geralt": [
    "#b0a8d4",
    (c) =>
      animal(c, {
        fur: "#5f6673",
        second: "#e8eaee",
        dark: "#2b2a33",
        face: "pointed",
        ears: "small",
        muzzle: "dot",
        marks: [
          ["cheeks", "#e8eaee"],
          ["mask", "#34353f"],
        ],
        look: { eyes: "big", size: 0.62, y: 126, apart: 38 },
        wear: ["shirt", "#f2b134"],
        ground: "corner",
      }),
  ],
  "74-jack-sparrow": [
    "#d3b48c",
    (c) =>
      animal(c, {
        fur: "#a9744c",
        second: "#efd6b4",
        ears: "small",
        muzzle: "teeth",
        face: "wide",
        ground: "wave",
        wear: ["shirt", "#3a6ea5"],
      }),
  ],
  "75-wolverine": [
    "#77c8e0",
    (c) =>
      bird(c, {
        feathers: "#3b4250",
        face: "#fbfaf6",
        beak: "large",
        beakColor: "#f59a2f",
        ground: "leaf",
        look: { apart: 28 },
      }),
  ],
  "76-indiana-jones": ["#c7d98a", one.snail],
  "77-michael-scott": [
    "#a9c1e8",
    (c) =>
      animal(c, {
        fur: "#8e9fb5",
        second: "#d6deea",
        dark: "#47536b",
        ears: "elephant",
        muzzle: "trunk",
        muzzleColor: "#a3b3c8",
        face: "round",
        look: { y: 108, apart: 36 },
        ground: "hill",
      }),
  ],
  "78-dwight-schrute": [
    "#f2b78f",
    (c) =>
      animal(c, {
        fur: "#f4b9b2",
        second: "#f09a9a",
        dark: "#a34d56",
        ears: "cat",
        muzzle: "snout",
        wear: ["collar", "#3f8f6b"],
        ground: "sun",
      }),
  ],
  "79-jim-halpert": ["#b7d6a4", one.turtle],
  "80-pam-beesly": [
    "#f2c3d0",
    (c) =>
      animal(c, {
        fur: "#4d4450",
        second: "#f0c3b8",
        dark: "#4d4450",
        face: "long",
        ears: "leaf",
        muzzle: "long",
        horns: ["wool", "#ffffff"],
        before: ["wool", "#fffaf2"],
        look: { eyes: "big", size: 0.66, y: 114, apart: 32, cheeks: "#f27f8f" },
        ground: "hill",
      }),
  ],
  "81-kevin-malone": [
    "#f0b95c",
    (c) =>
      animal(c, {
        fur: "#e8a24c",
        second: "#fff0d6",
        ears: "mouse",
        muzzle: "teeth",
        marks: [["cheeks", "#fff0d6"]],
        look: { y: 112 },
        ground: "arch",
      }),
  ],
  "82-stanley-hudson": [
    "#9fc3d6",
    (c) =>
      animal(c, {
        fur: "#eef3f6",
        second: "#fffdfa",
        dark: "#3b4a5c",
        ears: "bear",
        earColor: "#dfe8ee",
        muzzle: "soft",
        muzzleColor: "#d9e5ee",
        wear: ["scarf", "#3566b8"],
        look: { eyes: "happy" },
        ground: "wave",
      }),
  ],
  "83-walter-white": ["#d9df86", one.pear],
  "85-thomas-shelby": [
    "#b3c77f",
    (c) =>
      animal(c, {
        fur: "#c58b4e",
        second: "#fff3e2",
        ears: "dog",
        earColor: "#7d4f30",
        muzzle: "soft",
        marks: [["blaze", "#fff3e2"]],
        wear: ["collar", "#d8503f"],
        ground: "leaf",
      }),
  ],
  "87-wednesday": [
    "#ffd27a",
    (c) =>
      animal(c, {
        fur: "#f0a648",
        second: "#fff0cf",
        ears: "bear",
        muzzle: "soft",
        horns: ["mane", "#b8622c"],
        ground: "corner",
      }),
  ],
  "89-daenerys": ["#8fbfe3", one.snowman],
  "90-jon-snow": ["#a2cf8f", one.pumpkin],
  "91-sherlock": [
    "#d7b98f",
    (c) =>
      animal(c, {
        fur: "#b98a5c",
        second: "#f3dfc0",
        ears: "lop",
        earColor: "#8a5c3a",
        muzzle: "soft",
        look: { eyes: "sleepy" },
        wear: ["bow", "#3f8f8f"],
        ground: "sun",
      }),
  ],
  "92-neo": ["#8ad0b8", one.chameleon],
  "93-hulk": ["#e0a4a4", one.teapot],
  "95-batman": ["#f5d76e", one.bee],
  "96-deadpool": [
    "#f0a6a0",
    (c) =>
      bird(c, {
        feathers: "#f58ea2",
        face: "#ffd3da",
        beak: "hooked",
        beakColor: "#ffd9a0",
        look: { eyes: "happy" },
        crest: "none",
        wear: ["collar", "#2f8f83"],
        ground: "leaf",
      }),
  ],
  "97-iron-man": ["#c9b08f", one.acorn],
  "98-homer": ["#92c7ea", one.whale],
  "99-bender": ["#9cb0c9", one.ghost],
  "100-shrek": [
    "#f2a07a",
    (c) =>
      animal(c, {
        fur: "#f08a3c",
        second: "#fff3e2",
        ears: "bear",
        earColor: "#f08a3c",
        muzzle: "soft",
        marks: [["stripes", "#5a2f2b"]],
        look: { eyes: "round" },
        wear: ["tie", "#3566b8"],
        ground: "hill",
      }),
  ],
  "101-obi-wan": ["#a1cfe0", one.drop],
  "102-kamil": [
    "#e5c07f",
    (c) =>
      person(c, {
        skin: honey,
        head: "square",
        hair: ["short", black],
        beard: ["moustache", black],
        wear: ["jacket", "#f2a02d", "#4a5568"],
        with: [["hardhat", "#ffd34d"]],
        ground: "leaf",
      }),
  ],
  "103-sara": [
    "#9fd3c0",
    (c) =>
      person(c, {
        skin: bronze,
        head: "heart",
        hair: ["crop", black],
        eyes: "round",
        mouth: "wide",
        wear: ["stripes", "#f6f1e6", "#2f8f83"],
        with: [
          ["pale", "#e0b08c"],
          ["studs", "#f2c14e"],
        ],
        ground: "arch",
      }),
  ],
  "104-dumbledore": ["#f2b56b", one.flame],
  "105-mr-bean": [
    "#b4a8e8",
    (c) =>
      animal(c, {
        fur: "#c9ccd6",
        second: "#fffdfa",
        dark: "#4b4a5c",
        ears: "cat",
        muzzle: "dot",
        marks: [["stripes", "#8b90a3"]],
        look: { eyes: "big", apart: 35, size: 0.95 },
        wear: ["bells", "#e0566b"],
        ground: "wave",
      }),
  ],
  "106-bart": [
    "#8fd3d9",
    (c) =>
      bird(c, {
        feathers: "#3fa7a0",
        face: "#fff0c9",
        beak: "hooked",
        beakColor: "#f2a02d",
        crest: "fan",
        crestColor: "#f2705f",
        ground: "sun",
      }),
  ],
  "107-picard": [
    "#c5c0e0",
    (c) =>
      animal(c, {
        fur: "#f6f4fb",
        second: "#f3d9ea",
        dark: "#7a5d8f",
        face: "long",
        ears: "leaf",
        muzzle: "long",
        horns: ["wool", "#f3a0ca"],
        before: ["unicorn", "#ffcf5c"],
        wear: ["scarf", "#7f8fe0"],
        look: { y: 106, apart: 34, eyes: "happy", color: "#5c4a78" },
        ground: "arch",
      }),
  ],
  "109-kratos": [
    "#a9d0a0",
    (c) =>
      animal(c, {
        fur: "#5fae78",
        second: "#fbeec0",
        dark: "#26543b",
        face: "pear",
        ears: "leaf",
        earColor: "#3f8f5c",
        muzzle: "big",
        horns: ["ridge", "#f2a02d"],
        look: { y: 106, apart: 32 },
        ground: "corner",
      }),
  ],
  "110-rick": [
    "#e8b8c7",
    (c) =>
      animal(c, {
        fur: "#fbfaf7",
        second: "#f7c6c4",
        dark: "#4b3a46",
        ears: "leaf",
        earColor: "#4b4350",
        muzzle: "snout",
        muzzleColor: "#f5b3b0",
        marks: [["spot", "#4b4350"]],
        horns: ["cow", "#e8d3ad"],
        look: { apart: 38, y: 106 },
        ground: "hill",
        wear: ["bells", "#3566b8"],
      }),
  ],
  "111-morticia": [
    "#f5c78a",
    (c) =>
      bird(c, {
        feathers: "#fdfbf5",
        face: "#fff3dc",
        beak: "small",
        crest: "comb",
        crestColor: "#d8503f",
        look: { eyes: "round" },
        wear: ["scarf", "#7cb05c"],
        ground: "leaf",
      }),
  ],
  "113-morpheus": [
    "#b5d9c7",
    (c) =>
      animal(c, {
        fur: "#fdfdfb",
        second: "#fffdfa",
        dark: "#2f2d38",
        ears: "bear",
        earColor: "#2f2d38",
        muzzle: "dot",
        marks: [["patches", "#2f2d38"]],
        look: { eyes: "big", size: 0.62, apart: 31, y: 122 },
        wear: ["shirt", "#7cb05c"],
        ground: "leaf",
      }),
  ],
  "114-optimus": [
    "#e2a3b9",
    (c) =>
      animal(c, {
        fur: "#b9a3c9",
        second: "#f5e6f2",
        dark: "#5c3f66",
        ears: "mouse",
        muzzle: "dot",
        look: { eyes: "round", apart: 28 },
        wear: ["scarf", "#f2b134"],
        ground: "sun",
      }),
  ],
  "115-totoro": [
    "#f2cf7a",
    (c) =>
      bird(c, {
        feathers: "#f6f4ee",
        face: "#fffdf6",
        beak: "flat",
        look: { y: 108, apart: 28 },
        wear: ["bow", "#3f8f6b"],
        crest: "tuft",
        crestColor: "#e8e2d2",
        ground: "wave",
      }),
  ],
  "116-puss": [
    "#9fcad9",
    (c) =>
      animal(c, {
        fur: "#7c9cb0",
        second: "#dcebf2",
        dark: "#2c4558",
        face: "wide",
        ears: "none",
        muzzle: "soft",
        look: { eyes: "big", y: 116, apart: 42, size: 0.85 },
        marks: [["spots", "#5f8099"]],
        ground: "wave",
      }),
  ],
  "117-mandalorian": [
    "#cfc39a",
    (c) =>
      animal(c, {
        fur: "#d9b98c",
        second: "#fff3dd",
        dark: "#6b4a36",
        face: "long",
        ears: "rabbit",
        earColor: "#c9a273",
        muzzle: "long",
        before: ["wool", "#b98a5c"],
        look: { eyes: "sleepy", y: 112, apart: 34 },
        wear: ["bells", "#b5486f"],
        ground: "sun",
      }),
  ],
  "117-tereza": [
    "#f29f8f",
    (c) =>
      person(c, {
        skin: sand,
        head: "round",
        hair: ["tail", brown],
        eyes: "wink",
        mouth: "wide",
        wear: ["jacket", "#f2b134", "#31556b"],
        with: [["helmet", "#3f8f8f"]],
        ground: "corner",
      }),
  ],
  "118-chewbacca": [
    "#f0c7a0",
    (c) =>
      animal(c, {
        fur: "#f2e8da",
        second: "#fffdfa",
        dark: "#4f4038",
        face: "long",
        ears: "leaf",
        muzzle: "long",
        horns: ["goat", "#8a6f57"],
        look: { y: 106, apart: 36 },
        before: ["tuft", "#d9c7ae"],
        wear: ["collar", "#b5483a"],
        ground: "corner",
      }),
  ],
  "119-morty": [
    "#c0d98f",
    (c) =>
      animal(c, {
        fur: "#6d6470",
        second: "#f6f1ea",
        dark: "#2f2a33",
        face: "pointed",
        ears: "small",
        earColor: "#f6f1ea",
        muzzle: "soft",
        marks: [
          ["blaze", "#f6f1ea"],
          ["badger", "#3b3540"],
        ],
        look: { eyes: "big", size: 0.62, apart: 34 },
        wear: ["tie", "#3f8f6b"],
        ground: "sun",
      }),
  ],
  "120-tavi": [
    "#7fd3bf",
    (c) =>
      robot(c, {
        shell: "#0d5c55",
        screen: "#06302d",
        lamp: "#f7a830",
        head: "dome",
        eyes: "arcs",
        top: "antenna",
        sides: "pads",
        ground: "arch",
      }),
  ],
  "121-amina": [
    "#f3b64f",
    (c) =>
      person(c, {
        skin: "#98603f",
        hair: ["curls", "#34222b"],
        mouth: "laugh",
        eyeColor: "#241620",
        wear: ["shirt", "#12736c", "#ffe9cf"],
        with: [["studs", "#ffcf5c"]],
        ground: "arch",
      }),
  ],
  "122-idris": [
    "#8fbde0",
    (c) =>
      person(c, {
        skin: night,
        head: "long",
        hair: ["none", black],
        eyes: "calm",
        beard: ["goatee", black],
        mouth: "soft",
        nose: "broad",
        wear: ["shirt", "#e8743f", "#fff3e2"],
        with: [["glasses", "#f2c14e"]],
        ground: "corner",
      }),
  ],
  "123-kenji": [
    "#f2958f",
    (c) =>
      person(c, {
        skin: peach,
        head: "square",
        hair: ["crest", black],
        eyes: "almond",
        mouth: "grin",
        nose: "tip",
        wear: ["hoodie", "#e8b85a", "#39445c"],
        with: [["aid", "#6b7a90"]],
        ground: "hill",
      }),
  ],
  "124-mei": [
    "#a3d6b0",
    (c) =>
      person(c, {
        skin: peach,
        head: "round",
        hair: ["bob", black],
        eyes: "happy",
        mouth: "wide",
        nose: "tip",
        wear: ["dots", "#d8503f", "#fff3d6"],
        with: [["clip", "#f2c14e"]],
        size: 1.16,
        ground: "sun",
      }),
  ],
  "125-oliver": [
    "#b6c3d9",
    (c) =>
      person(c, {
        skin: ivory,
        head: "round",
        hair: ["receding", ginger],
        eyes: "round",
        beard: ["full", ginger],
        wear: ["dungarees", "#4a5f45", "#e8d3ad"],
        with: [["pencil", "#ffcf57"]],
        ground: "leaf",
      }),
  ],
  "126-helena": [
    "#d6b3f0",
    (c) =>
      person(c, {
        skin: honey,
        head: "long",
        hair: ["lob", grey],
        eyes: "lashes",
        mouth: "side",
        wear: ["jacket", "#7b3f6b", "#f6eddc"],
        with: [["frames", "#b5483a"]],
        ground: "wave",
      }),
  ],
};

/** Faces that also exist as picture files (`npm run draw`), for programs that can't draw them. */
export const pictures: Record<string, [accent: string, draw: Draw]> = {
  zozeva: [
    "#f2a9a0",
    (c) =>
      person(c, {
        skin: honey,
        head: "heart",
        hair: ["shag", "#5a2f3f"],
        eyes: "round",
        mouth: "wide",
        wear: ["scarf", "#0d5c55", "#f7a830"],
        with: [
          ["freckles", "#b8683f"],
          ["studs", "#0d5c55"],
        ],
        ground: "sun",
      }),
  ],
  pepa: [
    "#a9cf8f",
    (c) =>
      person(c, {
        skin: sand,
        head: "round",
        hair: ["short", brown],
        eyes: "wink",
        beard: ["stubble", brown],
        mouth: "wide",
        wear: ["stripes", "#f6f1e6", "#e8743f"],
        with: [["cap", "#3a6ea5"]],
        ground: "hill",
      }),
  ],
  emil: [
    "#e0bf86",
    (c) =>
      person(c, {
        skin: peach,
        head: "long",
        hair: ["back", dark],
        eyes: "round",
        beard: ["curled", dark],
        wear: ["tie", "#45566e", "#b5483a"],
        with: [["glasses", "#5a3a2a"]],
        ground: "arch",
      }),
  ],
  tonda: [
    "#92bfe0",
    (c) =>
      person(c, {
        skin: honey,
        head: "square",
        hair: ["tousled", blond],
        eyes: "happy",
        beard: ["full", "#b8863a"],
        wear: ["jacket", "#6b4a3a", "#f6eddc"],
        ground: "corner",
      }),
  ],
  karel: [
    "#c3b1de",
    (c) =>
      person(c, {
        skin: ivory,
        head: "soft",
        hair: ["tufts", grey],
        eyes: "round",
        beard: ["goatee", grey],
        brows: grey,
        wear: ["roll", "#4d4a78"],
        with: [
          ["wrinkles", "#d99a78"],
          ["beret", "#2f4a5c"],
        ],
        ground: "leaf",
      }),
  ],
  "agent-avatar-01": [
    "#8fd0c9",
    (c) =>
      person(c, {
        skin: sand,
        hair: ["lob", chestnut],
        eyes: "round",
        mouth: "laugh",
        wear: ["shirt", "#2f8f83", "#ffffff"],
        with: [["studs", "#ffd166"]],
        ground: "sun",
      }),
  ],
  "agent-avatar-02": [
    "#f0b48a",
    (c) =>
      person(c, {
        skin: umber,
        head: "soft",
        hair: ["crop", black],
        eyes: "happy",
        mouth: "laugh",
        nose: "broad",
        wear: ["stripes", "#f2b134", "#6b2f3f"],
        ground: "hill",
      }),
  ],
  "agent-avatar-03": [
    "#b9c7ef",
    (c) =>
      person(c, {
        skin: peach,
        head: "long",
        hair: ["pixie", ginger],
        eyes: "lashes",
        mouth: "side",
        wear: ["roll", "#3f4f8f"],
        with: [
          ["frames", "#2a2338"],
          ["freckles", "#d88a5c"],
        ],
        ground: "arch",
      }),
  ],
  "agent-avatar-04": [
    "#d9cf8a",
    (c) =>
      animal(c, {
        fur: "#b5652f",
        second: "#fff0d9",
        face: "pear",
        ears: "tuft",
        muzzle: "teeth",
        look: { eyes: "happy", y: 112, apart: 28 },
        wear: ["scarf", "#6f8f3f"],
        ground: "leaf",
      }),
  ],
  "agent-avatar-05": [
    "#f2a3b8",
    (c) =>
      person(c, {
        skin: bronze,
        head: "heart",
        hair: ["bun", black],
        eyes: "almond",
        mouth: "smile",
        wear: ["robe", "#8f3f78", "#f2c14e"],
        with: [
          ["drops", "#f2c14e"],
          ["star", "#f2c14e"],
        ],
        ground: "corner",
      }),
  ],
  "agent-avatar-06": [
    "#a0cbe8",
    (c) =>
      person(c, {
        skin: ivory,
        head: "square",
        hair: ["flat", blond],
        eyes: "dots",
        mouth: "grin",
        wear: ["hoodie", "#d8503f", "#ffffff"],
        ground: "wave",
      }),
  ],
  "agent-avatar-07": [
    "#c9e09a",
    (c) =>
      person(c, {
        skin: amber,
        head: "round",
        hair: ["braids", black],
        eyes: "wide",
        mouth: "gap",
        nose: "button",
        wear: ["dungarees", "#7a4f8f", "#ffd166"],
        with: [["band", "#7a4f8f"]],
        size: 1.14,
        ground: "sun",
      }),
  ],
  "agent-avatar-08": [
    "#e9a58f",
    (c) =>
      person(c, {
        skin: honey,
        hair: ["receding", grey],
        eyes: "round",
        beard: ["moustache", grey],
        wear: ["shirt", "#39596e", "#f6eddc"],
        with: [
          ["frames", "#7b3f2f"],
          ["wrinkles", "#b8764a"],
        ],
        ground: "leaf",
      }),
  ],
  "agent-avatar-09": [
    "#b3a3e6",
    (c) =>
      person(c, {
        skin: peach,
        head: "round",
        hair: ["bowl", "#7f6fd0"],
        eyes: "round",
        mouth: "tongue",
        wear: ["stripes", "#fdf6e8", "#5c4a8f"],
        with: [["phones", "#f2705f"]],
        ground: "arch",
      }),
  ],
  "agent-avatar-10": [
    "#f5cf6b",
    (c) =>
      bird(c, {
        feathers: "#c9683f",
        face: "#fff0d9",
        beak: "small",
        crest: "none",
        look: { eyes: "big", size: 0.8 },
        wear: ["tie", "#31556b"],
        ground: "hill",
      }),
  ],
  "agent-avatar-11": [
    "#93d3b4",
    (c) =>
      person(c, {
        skin: night,
        head: "round",
        hair: ["perm", black],
        eyes: "lashes",
        mouth: "laugh",
        wear: ["beads", "#f27f6f", "#ffe9cf"],
        with: [["kerchief", "#f2b134"]],
        ground: "corner",
      }),
  ],
  "agent-avatar-12": [
    "#d8b9a0",
    (c) =>
      person(c, {
        skin: sand,
        head: "long",
        hair: ["bun", blond],
        eyes: "calm",
        beard: ["full", "#b8863a"],
        wear: ["jumper", "#7d8f5c"],
        ground: "wave",
      }),
  ],
  "agent-avatar-13": [
    "#f09fa8",
    (c) =>
      person(c, {
        skin: peach,
        head: "soft",
        hair: ["curls", ginger],
        eyes: "round",
        mouth: "wide",
        wear: ["dots", "#31556b", "#ffd166"],
        with: [["cateye", "#31556b"]],
        ground: "sun",
      }),
  ],
  "agent-avatar-14": [
    "#9fb8e8",
    (c) =>
      person(c, {
        skin: amber,
        hair: ["scarf", "#b5486f"],
        eyes: "happy",
        mouth: "laugh",
        wear: ["jumper", "#6b2f4f"],
        brows: dark,
        ground: "hill",
      }),
  ],
  "agent-avatar-15": [
    "#c5d48f",
    (c) =>
      animal(c, {
        fur: "#8a93a3",
        second: "#f1f4f7",
        dark: "#39404f",
        face: "pointed",
        ears: "cat",
        muzzle: "dot",
        marks: [["cheeks", "#f1f4f7"]],
        look: { apart: 35, y: 122 },
        wear: ["collar", "#3566b8"],
        ground: "arch",
      }),
  ],
  "agent-avatar-16": [
    "#f2bd7f",
    (c) =>
      person(c, {
        skin: umber,
        head: "long",
        hair: ["locs", dark],
        eyes: "happy",
        beard: ["goatee", black],
        mouth: "smile",
        nose: "broad",
        wear: ["hoodie", "#3f8f6b", "#ffd166"],
        ground: "leaf",
      }),
  ],
  "agent-avatar-17": [
    "#a5d9e6",
    (c) =>
      person(c, {
        skin: ivory,
        head: "soft",
        hair: ["perm", ash],
        eyes: "round",
        mouth: "smile",
        wear: ["apron", "#eef3f6", "#2f8f83"],
        with: [["halfmoon", "#4f6d8d"]],
        ground: "corner",
      }),
  ],
  "agent-avatar-18": [
    "#e2b0d6",
    (c) =>
      person(c, {
        skin: honey,
        head: "heart",
        hair: ["straight", "#3f2f5c"],
        eyes: "lashes",
        mouth: "grin",
        wear: ["jacket", "#f6eddc", "#b5486f"],
        with: [["wreath", "#fff3e2"]],
        ground: "wave",
      }),
  ],
  "agent-avatar-19": [
    "#b7cf9f",
    (c) =>
      person(c, {
        skin: peach,
        head: "round",
        hair: ["quiff", ginger],
        eyes: "round",
        mouth: "gap",
        wear: ["scarf", "#4a5f45", "#e8b85a"],
        with: [["freckles", "#d88a5c"], ["patch"]],
        size: 1.15,
        ground: "sun",
      }),
  ],
  "agent-avatar-20": [
    "#f2c9a5",
    (c) =>
      animal(c, {
        fur: "#a4623f",
        second: "#e9c39b",
        dark: "#3f2620",
        face: "long",
        ears: "leaf",
        muzzle: "long",
        marks: [["blaze", "#fff3e2"]],
        before: ["tuft", "#4a2c22"],
        look: { y: 108, apart: 38 },
        wear: ["shirt", "#3f8f8f"],
        ground: "hill",
      }),
  ],
  "agent-avatar-21": [
    "#9ec7b8",
    (c) =>
      person(c, {
        skin: bronze,
        head: "square",
        hair: ["turban", "#e0a23f"],
        eyes: "happy",
        beard: ["chin", black],
        mouth: "grin",
        wear: ["tie", "#31496b", "#e0a23f"],
        brows: black,
        ground: "arch",
      }),
  ],
  "agent-avatar-22": [
    "#ef9c8a",
    (c) =>
      person(c, {
        skin: sand,
        head: "heart",
        hair: ["tail", black],
        eyes: "almond",
        mouth: "wide",
        nose: "tip",
        wear: ["jumper", "#f6eddc"],
        with: [["goggles", "#b5483a"]],
        ground: "corner",
      }),
  ],
  "agent-avatar-23": [
    "#c2b6ef",
    (c) =>
      person(c, {
        skin: ivory,
        head: "round",
        hair: ["side", white],
        eyes: "happy",
        brows: grey,
        mouth: "smile",
        wear: ["beads", "#6f5f9f", "#ffffff"],
        with: [
          ["wrinkles", "#e0a58a"],
          ["studs", "#6f5f9f"],
        ],
        ground: "leaf",
      }),
  ],
  "agent-avatar-24": [
    "#f3d27a",
    (c) =>
      person(c, {
        skin: night,
        head: "round",
        hair: ["twists", black],
        eyes: "round",
        mouth: "wide",
        nose: "broad",
        wear: ["shirt", "#3a8fcc", "#fff3e2"],
        with: [["frames", "#f2705f"]],
        ground: "hill",
      }),
  ],
  "agent-avatar-25": [
    "#a3d0f0",
    (c) =>
      person(c, {
        skin: honey,
        head: "soft",
        hair: ["bob", "#2f6f8f"],
        eyes: "wink",
        mouth: "smile",
        wear: ["hoodie", "#f2c14e", "#2f6f8f"],
        with: [["beanie", "#39445c"]],
        ground: "sun",
      }),
  ],
  "agent-avatar-26": [
    "#d2dc9c",
    (c) =>
      bird(c, {
        feathers: "#5f7fb8",
        face: "#f3f0e6",
        beak: "hooked",
        beakColor: "#f2b134",
        crest: "tuft",
        crestColor: "#39598f",
        wear: ["bow", "#d8503f"],
        ground: "wave",
      }),
  ],
  "agent-avatar-27": [
    "#eab0a0",
    (c) =>
      person(c, {
        skin: amber,
        head: "long",
        hair: ["short", dark],
        eyes: "calm",
        beard: ["full", dark],
        wear: ["apron", "#39445c", "#c9a273"],
        with: [["straw", "#e0c27a"]],
        ground: "arch",
      }),
  ],
  "agent-avatar-28": [
    "#9dd8c4",
    (c) =>
      person(c, {
        skin: peach,
        head: "round",
        hair: ["plait", blond],
        eyes: "round",
        mouth: "laugh",
        wear: ["stripes", "#d8503f", "#fff3e2"],
        with: [["clip", "#3a6ea5"]],
        size: 1.15,
        ground: "corner",
      }),
  ],
  "agent-avatar-29": [
    "#b8b3d4",
    (c) =>
      person(c, {
        skin: umber,
        head: "heart",
        hair: ["side", "#6d2f3f"],
        eyes: "lashes",
        mouth: "grin",
        nose: "broad",
        wear: ["tie", "#3f3a52", "#f27f9f"],
        with: [["glasses", "#f27f9f"]],
        ground: "leaf",
      }),
  ],
  "agent-avatar-30": [
    "#f5be8f",
    (c) =>
      animal(c, {
        fur: "#f2e3c9",
        second: "#fffaf0",
        face: "round",
        ears: "dog",
        earColor: "#d9a465",
        muzzle: "soft",
        marks: [["spot", "#d9a465"]],
        look: { apart: 34 },
        wear: ["bow", "#3566b8"],
        ground: "sun",
      }),
  ],
  "agent-avatar-31": [
    "#a8c8d8",
    (c) =>
      person(c, {
        skin: sand,
        head: "square",
        hair: ["crop", grey],
        eyes: "round",
        mouth: "side",
        wear: ["jacket", "#59634a", "#e8d3ad"],
        with: [
          ["wrinkles", "#c98a62"],
          ["aid", "#5b6b80"],
        ],
        ground: "hill",
      }),
  ],
  "agent-avatar-32": [
    "#dca6cf",
    (c) =>
      person(c, {
        skin: bronze,
        head: "soft",
        hair: ["waves", black],
        eyes: "happy",
        mouth: "laugh",
        wear: ["robe", "#2f8f8f", "#ffe2b0"],
        with: [
          ["flower", "#fff3e2"],
          ["hoops", "#ffd166"],
        ],
        ground: "wave",
      }),
  ],
  "agent-avatar-33": [
    "#c8d99a",
    (c) =>
      person(c, {
        skin: ivory,
        head: "long",
        hair: ["tousled", black],
        eyes: "round",
        mouth: "smile",
        nose: "long",
        wear: ["bow", "#5d6f4a", "#f2b134"],
        with: [
          ["mole", "#8c5a44"],
          ["pencil", "#f2705f"],
        ],
        ground: "corner",
      }),
  ],
  "agent-avatar-34": [
    "#f0a0a0",
    (c) =>
      person(c, {
        skin: honey,
        head: "round",
        hair: ["mop", black],
        eyes: "dots",
        mouth: "wide",
        wear: ["jumper", "#3a6ea5"],
        with: [["muffs", "#f2b134"]],
        size: 1.16,
        ground: "arch",
      }),
  ],
  "agent-avatar-35": [
    "#9fd0a8",
    (c) =>
      animal(c, {
        fur: "#7a5a48",
        second: "#e6cfae",
        ears: "small",
        muzzle: "soft",
        face: "wide",
        look: { eyes: "happy", y: 112, apart: 36 },
        before: ["tuft", "#5f4436"],
        wear: ["scarf", "#4f9fc0"],
        ground: "leaf",
      }),
  ],
  "agent-avatar-36": [
    "#b0bdf2",
    (c) =>
      person(c, {
        skin: amber,
        head: "heart",
        hair: ["bun", "#4a2f2a"],
        eyes: "round",
        mouth: "smile",
        wear: ["jacket", "#eef1f5", "#7fb3e6"],
        with: [["glasses", "#31556b"]],
        ground: "sun",
      }),
  ],
};
