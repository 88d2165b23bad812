import { t } from "../texts";
import { Button } from "./Button";
import { Dialog } from "./Dialog";

interface Props {
  name: string;
  /** Tells what is deleted with it and what stays. */
  lead: string;
  onRemove: () => Promise<unknown>;
  onClose: () => void;
}

/** Confirmation before something is deleted permanently. */
export function RemoveDialog({ name, lead, onRemove, onClose }: Props) {
  return (
    <Dialog
      title={t("Remove {0}?", "Odebrat {0}?", name)}
      lead={lead}
      onClose={onClose}
      footer={
        <>
          <Button onPress={onClose}>{t("Cancel", "Zrušit")}</Button>
          <Button tone="danger" onPress={() => onRemove().then(onClose)}>
            {t("Remove", "Odebrat")}
          </Button>
        </>
      }
    />
  );
}
