import { memo, useId } from "react";
import { BrandSymbol } from "../../design/BrandSymbol";
import { Markdown } from "../../components/Markdown";
import { t } from "../../texts";
import { explain } from "../../texts/problems";
import css from "./chat.module.css";

/** A note from Tavrel about the outcome of a run, separate from the agent's answer. */
export const Note = memo(function Note({ text }: { text: string }) {
  const id = useId();
  return (
    <aside className={css.note} aria-label={t("Tavrel notes", "Poznámka Tavrelu")} aria-describedby={id}>
      <BrandSymbol size={16} />
      <Markdown id={id} text={explain(text)} />
    </aside>
  );
});
