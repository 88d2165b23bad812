import { Check, Copy, WrapText } from "lucide-react";
import { type ReactNode, memo, useEffect, useMemo, useState } from "react";
import { t } from "../texts";
import { IconButton } from "./Button";
import css from "./Code.module.css";
import { showUnseen } from "./unseen";

type Highlight = typeof import("./highlight").highlight;

let ready: Highlight | undefined;

interface Props {
  text: string;
  language?: string;
  /** The text still grows; it is coloured when it stands. */
  growing?: boolean;
  /** All of the text has to be seen: long lines are broken from the start, and what would hide something has marks. */
  whole?: boolean;
}

export const Code = memo(function Code({ text: given, language = "", growing, whole = false }: Props) {
  const text = useMemo(() => (whole ? showUnseen(given) : given), [given, whole]);
  const [coloured, setColoured] = useState<ReactNode>(() =>
    growing || !language ? undefined : ready?.(text, language),
  );
  const [wrapped, setWrapped] = useState(whole);
  useEffect(() => {
    if (growing || !language) return setColoured(undefined);
    let gone = false;
    void import("./highlight").then(({ highlight }) => {
      ready = highlight;
      if (!gone) setColoured(highlight(text, language));
    });
    return () => void (gone = true);
  }, [text, language, growing]);
  return (
    <figure className={css.block}>
      <figcaption>
        <span>{language}</span>
        <IconButton
          size="small"
          icon={WrapText}
          label={t("Wrap lines", "Zalamovat řádky")}
          chosen={wrapped}
          onPress={() => setWrapped(!wrapped)}
        />
        <CopyButton text={given} />
      </figcaption>
      <pre tabIndex={0} data-wrapped={wrapped || undefined}>
        <code>{coloured ?? text}</code>
      </pre>
    </figure>
  );
});

export function CopyButton({ text, label = t("Copy", "Kopírovat") }: { text: string; label?: string }) {
  const [copied, setCopied] = useState(false);
  useEffect(() => {
    if (!copied) return;
    const timer = setTimeout(() => setCopied(false), 1600);
    return () => clearTimeout(timer);
  }, [copied]);
  return (
    <IconButton
      size="small"
      icon={copied ? Check : Copy}
      label={copied ? t("Copied", "Zkopírováno") : label}
      onPress={async () => {
        await navigator.clipboard.writeText(text);
        setCopied(true);
      }}
    />
  );
}
