import { t } from "../texts";
import { Button } from "./Button";
import { Dialog } from "./Dialog";

interface Props {
  name: string;
  /** What stays and what goes with it. */
  lead: string;
  onRemove: () => Promise<unknown>;
  onClose: () => void;
}

/** The question before something is removed for good. */
export function Remove({ name, lead, onRemove, onClose }: Props) {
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
