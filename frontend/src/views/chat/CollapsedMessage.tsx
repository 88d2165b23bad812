import { ChevronRight } from "lucide-react";
import { memo, useState } from "react";
import { Markdown } from "../../components/Markdown";
import css from "./chat.module.css";
import type { CollapsedEntry } from "./timeline";

/** A collapsed note that a program wrote between two messages. */
export const CollapsedMessage = memo(function CollapsedMessage({ entry: { title, text } }: { entry: CollapsedEntry }) {
  const [open, setOpen] = useState(false);
  return (
    <div className={`${css.steps} ${css.aside}`}>
      <button type="button" aria-expanded={open} onClick={() => setOpen(!open)}>
        <ChevronRight aria-hidden />
        {title}
      </button>
      {open && <Markdown keepLineBreaks text={text} />}
    </div>
  );
});
