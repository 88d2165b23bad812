import type { CardKind } from "../../bridge/boards";
import { t } from "../../texts";

export const kindNames: Record<CardKind, () => string> = {
  image: () => t("Picture", "Obrázek"),
  video: () => t("Video", "Video"),
  link: () => t("Link", "Odkaz"),
  note: () => t("Note", "Poznámka"),
  goal: () => t("Goal", "Cíl"),
  quote: () => t("Quote", "Citát"),
  word: () => t("Word", "Slovo"),
  colors: () => t("Colours", "Barvy"),
};
