import { navigate } from "../../frame/route";
import { Button } from "../../components/Button";
import { EmptyState } from "../../components/EmptyState";
import { t } from "../../texts";

/** Shown if a link leads to deleted work. */
export const RunNotFound = () => (
  <EmptyState
    title={t("This work is no longer here", "Tato práce tu už není")}
    action={<Button onPress={() => navigate("work")}>{t("All work", "Všechna práce")}</Button>}
  >
    {t("Its chat may have been deleted.", "Její chat byl možná smazán.")}
  </EmptyState>
);
