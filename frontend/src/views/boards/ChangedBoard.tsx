import { Images } from "lucide-react";
import { type BoardSummary, useBoards } from "../../bridge/boards";
import type { Task } from "../../bridge/records";
import { userPromptOf } from "../../bridge/runs";
import { Button } from "../../components/Button";
import { t } from "../../texts";
import { normalizeText } from "../../texts/textSearch";
import { openNewest } from "./navigation";
import css from "./boards.module.css";

const normalizeWords = (text: string) =>
  ` ${normalizeText(text)
    .replace(/[^\p{L}\p{N}]+/gu, " ")
    .trim()} `;

/** Button that opens the board to which a finished run has added cards. */
export function ChangedBoard({ task }: { task: Task }) {
  const { value: boards = [] } = useBoards();
  const promptWords = normalizeWords(userPromptOf(task));
  const isRelated = ({ name, agentIds }: BoardSummary) =>
    agentIds.includes(task.agentId) || promptWords.includes(normalizeWords(name));
  const board = boards.find((board) => board.updatedAt >= (task.finishedAt ?? Infinity) && isRelated(board));
  if (!board) return null;
  return (
    <div className={css.changed}>
      <Button size="small" icon={Images} onPress={() => openNewest(board.id)}>
        {t("Open {0}", "Otevřít {0}", board.name)}
      </Button>
    </div>
  );
}
