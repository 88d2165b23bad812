import type { Card } from "../../bridge/boards";
import { t } from "../../texts";

export interface Template {
  id: string;
  name: string;
  /** Cards for the user to complete or delete. */
  cards: Pick<Card, "kind" | "title" | "colors">[];
}

const ofKind = (kind: Card["kind"], ...titles: string[]) => titles.map((title) => ({ kind, title }));

/** Templates for new boards. */
export const templates = (): Template[] => [
  {
    id: "year",
    name: t("My year", "Můj rok"),
    cards: ofKind(
      "goal",
      t("Health", "Zdraví"),
      t("Work and money", "Práce a peníze"),
      t("Family and friends", "Rodina a přátelé"),
      t("Something new", "Něco nového"),
    ),
  },
  {
    id: "trip",
    name: t("A trip", "Cesta"),
    cards: [
      ...ofKind("note", t("Where to?", "Kam?"), t("What do we want to see?", "Co chceme vidět?")),
      ...ofKind("goal", t("Save up for it", "Našetřit na to")),
    ],
  },
  {
    id: "brand",
    name: t("How our business looks", "Jak vypadá naše firma"),
    cards: [
      { kind: "colors", title: t("Our colours", "Naše barvy"), colors: ["#2f5d50", "#e8b04a", "#f4efe6"] },
      ...ofKind("word", t("Friendly", "Přátelsky")),
      ...ofKind("note", t("What suits us, and what never does?", "Co se k nám hodí a co nikdy?")),
    ],
  },
];
