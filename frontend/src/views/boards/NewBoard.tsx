import { Plus } from "lucide-react";
import { useState } from "react";
import { act } from "../../bridge/boards";
import { Button } from "../../parts/Button";
import { Dialog } from "../../parts/Dialog";
import { TextField } from "../../parts/Field";
import { Problem } from "../../parts/Page";
import { useAttempt } from "../../parts/useAttempt";
import { t } from "../../texts";
import { openBoard } from "./places";

interface Props {
  /** The project that it belongs to. */
  project?: string;
  size?: "small";
}

/** Asks for the name only, then opens the board. */
export function NewBoard({ project, size }: Props) {
  const [isOpen, setOpen] = useState(false);
  const [name, setName] = useState("");
  const { busy, problem, attempt } = useAttempt();
  const create = () =>
    attempt(async () => {
      const { id } = await act("saveBoard", { name, projectIds: project ? [project] : [] });
      setOpen(false);
      openBoard(id);
    });
  return (
    <>
      <Button tone={size ? "normal" : "main"} size={size} icon={Plus} onPress={() => setOpen(true)}>
        {t("New board", "Nová nástěnka")}
      </Button>
      {isOpen && (
        <Dialog
          title={t("New board", "Nová nástěnka")}
          onClose={() => setOpen(false)}
          onSubmit={create}
          footer={
            <Button tone="main" type="submit" busy={busy}>
              {t("Create", "Vytvořit")}
            </Button>
          }
        >
          {problem !== undefined && <Problem problem={problem} />}
          <TextField
            label={t("What is it about?", "O čem bude?")}
            placeholder={t("A week by the sea", "Týden u moře")}
            maxLength={80}
            value={name}
            onChange={setName}
          />
        </Dialog>
      )}
    </>
  );
}
