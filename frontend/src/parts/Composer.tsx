import { ArrowUp, Square } from "lucide-react";
import { type ClipboardEventHandler, type MouseEvent, type ReactNode, useEffect, useRef } from "react";
import { t } from "../texts";
import { IconButton } from "./Button";
import css from "./Composer.module.css";
import { TextArea } from "./Field";

interface Props {
  label: string;
  placeholder?: string;
  text: string;
  onChange: (text: string) => void;
  /** Enter sends; with Shift it begins a new line. */
  onSend: () => unknown;
  sending?: boolean;
  /** Given while an agent works. */
  onStop?: () => unknown;
  /** What goes along with the text, such as files. */
  above?: ReactNode;
  /** Choices for what is sent, in the row of the button. */
  children?: ReactNode;
  onPaste?: ClipboardEventHandler<HTMLTextAreaElement>;
}

/** Where a person writes to an agent. */
export function Composer({
  label,
  placeholder,
  text,
  onChange,
  onSend,
  sending,
  onStop,
  above,
  children,
  onPaste,
}: Props) {
  const empty = !text.trim();
  const send = () => (empty || sending ? undefined : onSend());
  const frame = useRef<HTMLDivElement>(null);
  // A text of several lines makes the field grow, and its buttons would leave the window.
  useEffect(() => {
    if (text.includes("\n")) frame.current?.scrollIntoView({ block: "nearest" });
  }, [text]);
  // All of the frame looks like the field, so a press beside the buttons goes to the text.
  const write = (event: MouseEvent) => {
    if ((event.target as Element).closest("textarea, button, a, [popover]")) return;
    event.preventDefault();
    frame.current?.querySelector("textarea")?.focus();
  };
  return (
    <div ref={frame} className={css.composer} data-wide={children ? true : undefined} onMouseDown={write}>
      {above && <div className={css.above}>{above}</div>}
      <TextArea
        quiet
        bare
        autoFocus
        rows={children ? 1 : 2}
        label={label}
        placeholder={placeholder}
        value={text}
        onChange={onChange}
        onPaste={onPaste}
        onKeyDown={(event) => {
          if (event.key !== "Enter" || event.shiftKey || event.nativeEvent.isComposing) return;
          event.preventDefault();
          void send();
        }}
      />
      <div className={css.row}>
        {children}
        <span className={css.send}>
          {onStop && <IconButton icon={Square} label={t("Stop", "Zastavit")} onPress={onStop} />}
          {(!onStop || !empty) && (
            <IconButton
              icon={ArrowUp}
              label={t("Send", "Odeslat")}
              shortcut="Enter"
              disabled={empty}
              busy={sending}
              onPress={send}
            />
          )}
        </span>
      </div>
    </div>
  );
}
