import { BrandSymbol } from "../../design/BrandSymbol";
import { Button } from "../../components/Button";
import { t } from "../../texts";
import { explain } from "../../texts/problems";
import { type PendingItem, linkOf, addAsLink, nameOf, dismissFailed, retryAdding } from "./addToBoard";

/** Placeholder for a card that is being added. If that fails, it shows the reason and what the user can do. */
export function PendingCard({ pending }: { pending: PendingItem }) {
  if (pending.problem === undefined)
    return (
      <span role="status" aria-label={t("Adding…", "Přidává se…")}>
        <BrandSymbol size={28} working />
      </span>
    );
  return (
    <>
      <p role="alert">
        <strong>{nameOf(pending)}</strong> {explain(pending.problem)}
      </p>
      <Button size="small" onPress={() => retryAdding(pending)}>
        {t("Try again", "Zkusit znovu")}
      </Button>
      {linkOf(pending) && (
        <Button size="small" onPress={() => addAsLink(pending)}>
          {t("Only the link", "Jen odkaz")}
        </Button>
      )}
      <Button size="small" tone="quiet" onPress={() => dismissFailed(pending)}>
        {t("Remove", "Odebrat")}
      </Button>
    </>
  );
}
