import { type ComponentProps, useLayoutEffect, useRef, useState } from "react";
import { Button } from "../../parts/Button";
import { Composer } from "../../parts/Composer";
import { hasFocus } from "../../parts/focus";
import { Problem } from "../../parts/Page";
import { t } from "../../texts";
import type { Node } from "./branches";
import css from "./chat.module.css";
import type { Asked } from "./timeline";
import { writeOn } from "./writeOn";

/** A message that replaces an earlier one. */
export interface Rewritten {
  text: string;
  files: string[];
  /** Id of the preceding message, empty for the first one. */
  after: string;
  /** Id of the run that already has the files. */
  again?: string;
}

interface Props extends Pick<ComponentProps<typeof Composer>, "text" | "onChange" | "autoFocus"> {
  entry: Asked;
  onSend: (message: Rewritten) => Promise<unknown>;
  onClose: () => void;
}

/** Edits an earlier message and continues from there. What followed the old text is kept as another version. */
export function Rewrite({ entry, onSend, onClose, ...field }: Props) {
  const [sending, setSending] = useState(false);
  const [problem, setProblem] = useState<unknown>();
  const place = useRef<HTMLDivElement>(null);
  const isOnItsWay = useRef(false);
  // Returns the focus to the chat's text field after sending. The chat can show the new message, and remove this form,
  // before `onSend` has finished.
  useLayoutEffect(() => () => void (isOnItsWay.current && hasFocus(place.current) && writeOn()), []);
  const send = async () => {
    isOnItsWay.current = true;
    setSending(true);
    setProblem(undefined);
    try {
      const after = (entry.message as Node | undefined)?.parentId ?? "";
      const again = (entry.message?.metadata as { taskId?: string } | null)?.taskId;
      await onSend({ text: field.text, files: entry.files.map(({ path }) => path), after, again });
      onClose();
    } catch (failure) {
      isOnItsWay.current = false;
      setProblem(failure);
      setSending(false);
    }
  };
  return (
    <div ref={place} className={css.rewrite} onKeyDown={(event) => event.key === "Escape" && onClose()}>
      {problem !== undefined && <Problem problem={problem} />}
      <Composer label={t("Your message", "Vaše zpráva")} {...field} onSend={send} sending={sending}>
        <Button size="small" tone="quiet" onPress={onClose}>
          {t("Cancel", "Zrušit")}
        </Button>
      </Composer>
    </div>
  );
}
