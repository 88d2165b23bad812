import { Symbol } from "../../design/Symbol";
import { Button } from "../../parts/Button";
import { t } from "../../texts";
import { explain } from "../../texts/problems";
import { type Coming, addressOf, keepAddress, nameOf, putAway, tryAgain } from "./adding";

/** Placeholder for a card that is being added. If that fails, it shows the reason and what the user can do. */
export function ComingCard({ coming }: { coming: Coming }) {
  if (coming.problem === undefined)
    return (
      <span role="status" aria-label={t("Adding…", "Přidává se…")}>
        <Symbol size={28} working />
      </span>
    );
  return (
    <>
      <p role="alert">
        <strong>{nameOf(coming)}</strong> {explain(coming.problem)}
      </p>
      <Button size="small" onPress={() => tryAgain(coming)}>
        {t("Try again", "Zkusit znovu")}
      </Button>
      {addressOf(coming) && (
        <Button size="small" onPress={() => keepAddress(coming)}>
          {t("Only the link", "Jen odkaz")}
        </Button>
      )}
      <Button size="small" tone="quiet" onPress={() => putAway(coming)}>
        {t("Remove", "Odebrat")}
      </Button>
    </>
  );
}
