import { ArrowUp, Mic, Square } from "lucide-react";
import { type ClipboardEventHandler, type MouseEvent, type ReactNode, useEffect, useRef } from "react";
import type { WriteText } from "../bridge/drafts";
import { t } from "../texts";
import { IconButton } from "./Button";
import css from "./Composer.module.css";
import { TextArea } from "./Field";
import { SpeechModelDownload } from "./SpeechModelDownload";
import { Problem } from "./Page";
import { Status } from "./Status";
import { useDictation } from "./useDictation";
import { DictationLevel } from "./DictationLevel";

interface Props {
  label: string;
  placeholder?: string;
  text: string;
  onChange: WriteText;
  /** Enter sends the text, Shift+Enter starts a new line. */
  onSend: () => unknown;
  sending?: boolean;
  /** Focuses the field unless false. */
  autoFocus?: boolean;
  /** Shows a stop button. Set while an agent works. */
  onStop?: () => unknown;
  /** Attachments, shown above the text. */
  above?: ReactNode;
  /** Options for the message, shown in the row of the send button. */
  children?: ReactNode;
  onPaste?: ClipboardEventHandler<HTMLTextAreaElement>;
}

/** Message field for writing to an agent. */
export function Composer({
  label,
  placeholder,
  text,
  onChange,
  onSend,
  sending,
  autoFocus = true,
  onStop,
  above,
  children,
  onPaste,
}: Props) {
  const empty = !text.trim();
  const frame = useRef<HTMLDivElement>(null);
  const dictation = useDictation({ text, onChange, onSend });
  const isListening = dictation.state === "listening";
  const isDictating = dictation.state !== "off";
  const isWide = children || isListening || dictation.isSilent;
  const send = () => {
    if (isDictating) return void dictation.end(true);
    return empty || sending ? undefined : onSend();
  };
  const toggleDictation = () => {
    frame.current?.querySelector("textarea")?.focus(); // then Enter sends the dictation and Esc ends it
    return isListening ? void dictation.end() : dictation.begin();
  };
  // Keeps the buttons in view while a text of several lines makes the field grow.
  useEffect(() => {
    if (text.includes("\n")) frame.current?.scrollIntoView({ block: "nearest" });
  }, [text]);
  // The frame looks like one field, so a click beside the buttons focuses the text.
  const focusText = (event: MouseEvent) => {
    if ((event.target as Element).closest("textarea, button, a, [popover]")) return;
    event.preventDefault();
    frame.current?.querySelector("textarea")?.focus();
  };
  // After a choice with the mouse, or after attaching files, the user continues writing.
  const refocusText = ({ target, detail }: MouseEvent) => {
    if ((target as Element).closest(detail > 0 ? "[role=option], [role=menuitem]" : "[role=menuitem]"))
      setTimeout(() => frame.current?.querySelector("textarea")?.focus());
  };
  return (
    <>
      {dictation.problem !== undefined && <Problem problem={dictation.problem} />}
      <div
        ref={frame}
        data-writes
        className={css.composer}
        data-wide={isWide ? true : undefined}
        onMouseDown={focusText}
        onClick={refocusText}
        onKeyDown={(event) => {
          if (event.key !== "Escape" || !isListening) return;
          event.stopPropagation();
          void dictation.end();
        }}
      >
        {(above || dictation.offersDownload) && (
          <div className={css.above}>
            {above}
            {dictation.offersDownload && <SpeechModelDownload onClose={dictation.closeOffer} />}
          </div>
        )}
        <TextArea
          hideLabel
          bare
          autoFocus={autoFocus}
          rows={isWide ? 1 : 2}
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
          {isListening ? (
            <DictationLevel recordingLevels={dictation.recordingLevels} />
          ) : dictation.isSilent ? (
            <Status className={css.silence}>
              {t("I heard nothing. Is the right microphone on?", "Nic nebylo slyšet. Je zapnutý správný mikrofon?")}
            </Status>
          ) : (
            children
          )}
          <span className={css.send}>
            <IconButton
              icon={Mic}
              label={isListening ? t("Stop speaking", "Přestat mluvit") : t("Speak", "Mluvit")}
              chosen={isListening}
              busy={dictation.state === "finishing"}
              onPress={toggleDictation}
            />
            {onStop && <IconButton icon={Square} label={t("Stop", "Zastavit")} onPress={onStop} />}
            {(!onStop || !empty || isDictating) && (
              <IconButton
                icon={ArrowUp}
                label={t("Send", "Odeslat")}
                shortcut="Enter"
                disabled={empty && !isDictating}
                busy={sending || dictation.isSending}
                onPress={() => {
                  frame.current?.querySelector("textarea")?.focus(); // without text, the button can't take the focus
                  return send();
                }}
              />
            )}
          </span>
        </div>
      </div>
    </>
  );
}
