import { go } from "../../frame/place";
import { Button } from "../../parts/Button";
import { Empty } from "../../parts/Empty";
import { t } from "../../texts";

/** Shown if a link leads to deleted work. */
export const Gone = () => (
  <Empty
    title={t("This work is no longer here", "Tato práce tu už není")}
    action={<Button onPress={() => go("work")}>{t("All work", "Všechna práce")}</Button>}
  >
    {t("Its chat may have been deleted.", "Její chat byl možná smazán.")}
  </Empty>
);
