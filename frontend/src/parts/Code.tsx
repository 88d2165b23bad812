import { Check, Copy, WrapText } from "lucide-react";
import { memo, useEffect, useMemo, useRef, useState } from "react";
import { t } from "../texts";
import { IconButton } from "./Button";
import css from "./Code.module.css";
import { tell } from "./Told";
import { inWords } from "./answerData";
import { showUnseen } from "./unseen";

let colours: typeof import("./highlight") | undefined;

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
  const [highlight, setHighlight] = useState(() => (colours?.isKnown(text, language) ? colours.highlight : undefined));
  const stands = !growing && language !== "";
  const coloured = useMemo(
    () => (stands ? highlight?.(text, language) : undefined),
    [highlight, text, language, stands],
  );
  const [chosen, setWrapped] = useState<boolean>();
  const wrapped = chosen ?? (whole || !language); // without a language it mostly is a letter or a post
  const block = useRef<HTMLElement>(null);
  useEffect(() => {
    if (highlight || !stands) return;
    // A long answer has a hundred of these. To colour them all before anything shows would take seconds.
    const watch = new IntersectionObserver(([seen]) => {
      if (!seen!.isIntersecting) return;
      watch.disconnect();
      void import("./highlight").then((module) => {
        colours = module;
        setHighlight(() => module.highlight);
      });
    });
    watch.observe(block.current!);
    return () => watch.disconnect();
  }, [highlight, stands]);
  return (
    <figure ref={block} className={css.block}>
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

/** Into letters and documents it comes with its headings, lists and tables. */
async function copyFormatted(answer: string) {
  const text = inWords(answer);
  const html = import("./formatted").then(({ toHtml }) => new Blob([toHtml(text)], { type: "text/html" }));
  const item = new ClipboardItem({ "text/plain": new Blob([text], { type: "text/plain" }), "text/html": html });
  await navigator.clipboard.write([item]);
}

interface CopyProps {
  text: string;
  label?: string;
  /** The text is Markdown. */
  formatted?: boolean;
}

export function CopyButton({ text, label = t("Copy", "Kopírovat"), formatted }: CopyProps) {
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
        await (formatted ? copyFormatted(text) : navigator.clipboard.writeText(text));
        setCopied(true);
        tell(t("Copied", "Zkopírováno"));
      }}
    />
  );
}
