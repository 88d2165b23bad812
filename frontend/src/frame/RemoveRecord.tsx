import { refreshWorkspace, workspaceCall } from "../bridge/workspace";
import { Button } from "../parts/Button";
import { Dialog } from "../parts/Dialog";
import { t } from "../texts";

interface Props {
  kind: "accounts" | "agents" | "projects";
  id: string;
  name: string;
  /** What stays and what goes with it. */
  lead: string;
  onClose: () => void;
}

/** The question before a record is removed for good. */
export function RemoveRecord({ kind, id, name, lead, onClose }: Props) {
  const remove = async () => {
    await workspaceCall("deleteEntity", { kind, id });
    await refreshWorkspace();
    onClose();
  };
  return (
    <Dialog
      title={t("Remove {0}?", "Odebrat {0}?", name)}
      lead={lead}
      onClose={onClose}
      footer={
        <>
          <Button onPress={onClose}>{t("Cancel", "Zrušit")}</Button>
          <Button tone="danger" onPress={remove}>
            {t("Remove", "Odebrat")}
          </Button>
        </>
      }
    />
  );
}
