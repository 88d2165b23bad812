import { Check, Copy, WrapText } from "lucide-react";
import { memo, useEffect, useLayoutEffect, useMemo, useRef, useState } from "react";
import { t } from "../texts";
import { IconButton } from "./Button";
import css from "./Code.module.css";
import { announce } from "./Announcer";
import { answerInWords } from "./answerData";
import { markInvisible } from "./invisibleCharacters";

let loadedHighlighter: typeof import("./highlight") | undefined;

interface Props {
  text: string;
  language?: string;
  /** The text is still streaming. It is highlighted when complete. */
  streaming?: boolean;
  /** The whole text must be visible: wraps lines from the start and marks invisible characters. */
  showAll?: boolean;
}

export const Code = memo(function Code({ text: given, language = "", streaming, showAll = false }: Props) {
  const text = useMemo(() => (showAll ? markInvisible(given) : given), [given, showAll]);
  const [highlight, setHighlight] = useState(() =>
    loadedHighlighter?.isCached(text, language) ? loadedHighlighter.highlight : undefined,
  );
  const canHighlight = !streaming && language !== "";
  const colored = useMemo(
    () => (canHighlight ? highlight?.(text, language) : undefined),
    [highlight, text, language, canHighlight],
  );
  const [chosen, setWrapped] = useState<boolean>();
  const wrapped = chosen ?? (showAll || !language); // text without a language is usually a letter or a post
  const block = useRef<HTMLElement>(null);
  useEffect(() => {
    if (highlight || !canHighlight) return;
    // Highlights code only when it scrolls into view: a long answer can have a hundred blocks, which would take
    // seconds.
    const watch = new IntersectionObserver(([seen]) => {
      if (!seen!.isIntersecting) return;
      watch.disconnect();
      void import("./highlight").then((module) => {
        loadedHighlighter = module;
        // React empties the block before it inserts the highlighted text. The height must not change meanwhile, or a
        // chat that is scrolled to its end would jump.
        if (block.current) block.current.style.minHeight = `${block.current.offsetHeight}px`;
        setHighlight(() => module.highlight);
      });
    });
    watch.observe(block.current!);
    return () => watch.disconnect();
  }, [highlight, canHighlight]);
  useLayoutEffect(() => void (block.current!.style.minHeight = ""), [highlight]);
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
        <code>{colored ?? text}</code>
      </pre>
    </figure>
  );
});

/** Copies an answer as plain text and as HTML, so that letters and documents keep its headings, lists and tables. */
async function copyFormatted(answer: string) {
  const text = answerInWords(answer);
  const html = import("./markdownToHtml").then(
    ({ markdownToHtml }) => new Blob([markdownToHtml(text)], { type: "text/html" }),
  );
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
        announce(t("Copied", "Zkopírováno"));
      }}
    />
  );
}
