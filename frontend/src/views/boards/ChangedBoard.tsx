import { Images } from "lucide-react";
import { type Summary, useBoards } from "../../bridge/boards";
import type { Task } from "../../bridge/records";
import { askedOf } from "../../bridge/runs";
import { Button } from "../../parts/Button";
import { t } from "../../texts";
import { plain } from "../../texts/plain";
import { openNewest } from "./places";
import css from "./boards.module.css";

const words = (text: string) =>
  ` ${plain(text)
    .replace(/[^\p{L}\p{N}]+/gu, " ")
    .trim()} `;

/** Button that opens the board to which a finished run has added cards. */
export function ChangedBoard({ task }: { task: Task }) {
  const { value: boards = [] } = useBoards();
  const asked = words(askedOf(task));
  const isMeant = ({ name, agentIds }: Summary) => agentIds.includes(task.agentId) || asked.includes(words(name));
  const board = boards.find((board) => board.updatedAt >= (task.finishedAt ?? Infinity) && isMeant(board));
  if (!board) return null;
  return (
    <div className={css.changed}>
      <Button size="small" icon={Images} onPress={() => openNewest(board.id)}>
        {t("Open {0}", "Otevřít {0}", board.name)}
      </Button>
    </div>
  );
}
