import { Plus } from "lucide-react";
import { useState } from "react";
import { boardAction } from "../../bridge/boards";
import { Button } from "../../components/Button";
import { Dialog } from "../../components/Dialog";
import { TextField } from "../../components/Field";
import { Select } from "../../components/Menu";
import { Problem } from "../../components/Page";
import { useAttempt } from "../../components/useAttempt";
import { formatList, t } from "../../texts";
import { openBoard } from "./navigation";
import { templates } from "./templates";

interface Props {
  /** Id of the project to which the board will belong. */
  project?: string;
  size?: "small";
}

/** Button that asks for a name and a template, and then opens the new board. */
export function NewBoard({ project, size }: Props) {
  const [isOpen, setOpen] = useState(false);
  const [name, setName] = useState("");
  const [chosen, choose] = useState("");
  const { busy, problem, attempt } = useAttempt();
  const create = () =>
    attempt(async () => {
      const template = templates().find(({ id }) => id === chosen);
      const { id } = await boardAction("saveBoard", {
        name,
        projectIds: project ? [project] : [],
        ...(template && { template: template.id, cards: template.cards }),
      });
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
          <Select
            showLabel
            label={t("Template", "Šablona")}
            value={chosen}
            options={[
              { value: "", label: t("Empty board", "Prázdná nástěnka") },
              ...templates().map(({ id, name, cards }) => ({
                value: id,
                label: name,
                hint: formatList(cards.map(({ title = "" }) => title)),
              })),
            ]}
            onChange={choose}
          />
        </Dialog>
      )}
    </>
  );
}
