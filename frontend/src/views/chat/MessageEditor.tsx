import { type ComponentProps, useLayoutEffect, useRef, useState } from "react";
import { Button } from "../../components/Button";
import { Composer } from "../../components/Composer";
import { hasFocus } from "../../components/focus";
import { Problem } from "../../components/Page";
import { t } from "../../texts";
import type { MessageNode } from "./branches";
import css from "./chat.module.css";
import type { RequestEntry } from "./timeline";
import { focusMessageField } from "./focusMessageField";

/** A message that replaces an earlier one. */
export interface EditedMessage {
  text: string;
  files: string[];
  /** Id of the preceding message, empty for the first one. */
  parentId: string;
  /** Id of the run that already has the files. */
  repeatedRun?: string;
}

interface Props extends Pick<ComponentProps<typeof Composer>, "text" | "onChange" | "autoFocus"> {
  entry: RequestEntry;
  onSend: (message: EditedMessage) => Promise<unknown>;
  onClose: () => void;
}

/** Edits an earlier message and continues from there. What followed the old text is kept as another version. */
export function MessageEditor({ entry, onSend, onClose, ...field }: Props) {
  const [sending, setSending] = useState(false);
  const [problem, setProblem] = useState<unknown>();
  const place = useRef<HTMLDivElement>(null);
  const wasSent = useRef(false);
  // Returns the focus to the chat's text field after sending. The chat can show the new message, and remove this form,
  // before `onSend` has finished.
  useLayoutEffect(() => () => void (wasSent.current && hasFocus(place.current) && focusMessageField()), []);
  const send = async () => {
    wasSent.current = true;
    setSending(true);
    setProblem(undefined);
    try {
      const parentId = (entry.message as MessageNode | undefined)?.parentId ?? "";
      const repeatedRun = (entry.message?.metadata as { taskId?: string } | null)?.taskId;
      await onSend({ text: field.text, files: entry.files.map(({ path }) => path), parentId, repeatedRun });
      onClose();
    } catch (failure) {
      wasSent.current = false;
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
