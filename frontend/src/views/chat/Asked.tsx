import { ChevronLeft, ChevronRight } from "lucide-react";
import { memo, useState } from "react";
import { Button, IconButton } from "../../parts/Button";
import { CopyButton } from "../../parts/Code";
import { Markdown } from "../../parts/Markdown";
import { t } from "../../texts";
import { Files } from "./Files";
import type { Node } from "./branches";
import css from "./chat.module.css";
import type { Asked as Entry } from "./timeline";

const longest = 1400;

interface Props {
  entry: Entry;
  /** Other versions of this message in an imported chat. */
  versions?: Node[];
  onVersion: (node: Node) => void;
}

function Versions({ entry, versions, onVersion }: Required<Props>) {
  const at = versions.findIndex(({ id }) => id === entry.message?.id);
  const step = (by: number) => onVersion(versions[at + by]!);
  return (
    <span className={css.versions}>
      <IconButton
        size="small"
        icon={ChevronLeft}
        label={t("Earlier version", "Dřívější verze")}
        disabled={at <= 0}
        onPress={() => step(-1)}
      />
      {t("{0} of {1}", "{0} z {1}", at + 1, versions.length)}
      <IconButton
        size="small"
        icon={ChevronRight}
        label={t("Later version", "Pozdější verze")}
        disabled={at >= versions.length - 1}
        onPress={() => step(1)}
      />
    </span>
  );
}

/** What the person wrote. */
export const Asked = memo(function Asked({ entry, versions, onVersion }: Props) {
  const { text, files, added } = entry;
  const [whole, setWhole] = useState(false);
  const cut = !whole && text.length > longest;
  return (
    <article className={css.asked} aria-label={t("You wrote", "Napsali jste")}>
      <Files files={files} />
      {text && (
        <div>
          <Markdown typed text={cut ? `${text.slice(0, longest)}…` : text} />
          {cut && (
            <Button size="small" tone="quiet" onPress={() => setWhole(true)}>
              {t("Show all of it", "Zobrazit celé")}
            </Button>
          )}
        </div>
      )}
      <footer>
        {added && <small>{t("added while the agent worked", "doplněno během práce")}</small>}
        {versions && <Versions entry={entry} versions={versions} onVersion={onVersion} />}
        <CopyButton text={text} label={t("Copy the message", "Kopírovat zprávu")} />
      </footer>
    </article>
  );
});
