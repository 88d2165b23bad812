import { ChevronLeft, ChevronRight } from "lucide-react";
import { IconButton } from "../../components/Button";
import { t } from "../../texts";
import type { MessageNode } from "./branches";
import css from "./chat.module.css";

export interface VersionChoice {
  versions: MessageNode[];
  at: number;
  onChoose: (node: MessageNode) => void;
}

/** Switches between the versions of a message, after which the chat went on differently. */
export function Versions({ versions, at, onChoose }: VersionChoice) {
  return (
    <span className={css.versions}>
      <IconButton
        size="small"
        icon={ChevronLeft}
        label={t("Earlier version", "Dřívější verze")}
        disabled={at <= 0}
        onPress={() => onChoose(versions[at - 1]!)}
      />
      {t("{0} of {1}", "{0} z {1}", at + 1, versions.length)}
      <IconButton
        size="small"
        icon={ChevronRight}
        label={t("Later version", "Pozdější verze")}
        disabled={at >= versions.length - 1}
        onPress={() => onChoose(versions[at + 1]!)}
      />
    </span>
  );
}
