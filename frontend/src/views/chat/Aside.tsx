import { ChevronRight } from "lucide-react";
import { memo, useState } from "react";
import { Markdown } from "../../parts/Markdown";
import css from "./chat.module.css";
import type { Aside as Entry } from "./timeline";

/** A collapsed note that a program wrote between two messages. */
export const Aside = memo(function Aside({ entry: { title, text } }: { entry: Entry }) {
  const [open, setOpen] = useState(false);
  return (
    <div className={`${css.steps} ${css.aside}`}>
      <button type="button" aria-expanded={open} onClick={() => setOpen(!open)}>
        <ChevronRight aria-hidden />
        {title}
      </button>
      {open && <Markdown typed text={text} />}
    </div>
  );
});
