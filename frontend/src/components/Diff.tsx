import { type ClipboardEvent, type ReactNode, memo, useEffect, useMemo, useState } from "react";
import type { Task } from "../bridge/records";
import { t } from "../texts";
import { Badge } from "./Badge";
import { Button } from "./Button";
import css from "./Diff.module.css";
import { type DiffLine, type FileDiff, readDiff } from "./diff";
import { openFile } from "./outputFiles";
import { markInvisibleInLine, markInvisible } from "./invisibleCharacters";

const firstFiles = 1000;
const firstLines = 400;

const changeLabels: Record<FileDiff["change"], () => string | undefined> = {
  changed: () => undefined,
  added: () => t("new file", "nový soubor"),
  removed: () => t("deleted", "smazaný"),
  moved: () => t("moved", "přesunutý"),
};

/** Signs and words beside the colors, for users who can't see or distinguish those. */
const signs: Partial<Record<DiffLine["kind"], { sign: string; spoken: () => string }>> = {
  added: { sign: "+", spoken: () => t("added", "přidáno") },
  removed: { sign: "−", spoken: () => t("removed", "odebráno") },
};

function DiffRow({ line: { kind, text, before, after }, highlight }: { line: DiffLine; highlight: LineHighlighter }) {
  const { sign, spoken } = signs[kind] ?? {};
  const shown = markInvisible(text);
  return (
    <tr data-kind={kind}>
      <td>{before}</td>
      <td>{after}</td>
      <td>
        <span aria-hidden>{sign}</span>
      </td>
      <td data-line>
        {spoken && <span className="only-spoken">{spoken()}:&nbsp;</span>}
        {kind === "gap" ? `⋯ ${shown}` : shown ? highlight(shown) : " "}
      </td>
    </tr>
  );
}

type LineHighlighter = (line: string) => ReactNode;

const plain: LineHighlighter = (line) => line;

/** Returns a highlighter for the file's language once it is loaded. Each line is highlighted on its own. */
function useLineHighlighter(enabled: boolean, path: string): LineHighlighter {
  const [highlight, setHighlight] = useState<LineHighlighter>(() => plain);
  const language = /\.(\w+)$/.exec(path)?.[1]?.toLowerCase();
  useEffect(() => {
    if (!enabled || !language) return;
    let isUnmounted = false;
    void import("./highlight").then(({ highlightLine }) => !isUnmounted && setHighlight(() => highlightLine(language)));
    return () => void (isUnmounted = true);
  }, [enabled, language]);
  return highlight;
}

interface FileProps {
  file: FileDiff;
  open: boolean;
  whole: boolean;
  folder?: string;
}

const FileChanges = memo(function FileChanges({ file, open, whole, folder }: FileProps) {
  const [all, setAll] = useState(whole);
  const lines = all ? file.lines : file.lines.slice(0, firstLines);
  const change = changeLabels[file.change]();
  const highlight = useLineHighlighter(open, file.path);
  const name = markInvisibleInLine(file.from ? `${file.from} → ${file.path}` : file.path);
  return (
    <details className={css.file} open={open}>
      <summary>
        <span className={css.path} title={name}>
          <bdi>{name}</bdi>
        </span>
        {change && <Badge>{change}</Badge>}
        {file.cut ? (
          <Badge tone="warn">{t("not shown in full", "není celý")}</Badge>
        ) : (
          <span className={css.sums}>
            <span data-kind="added">+{file.added}</span> <span data-kind="removed">−{file.removed}</span>
          </span>
        )}
      </summary>
      {file.binary && (
        <p className={css.note}>
          {t(
            "This isn't a text file, so its contents aren't shown.",
            "Tento soubor není textový, jeho obsah se nezobrazuje.",
          )}
        </p>
      )}
      <div className={css.lines} tabIndex={0}>
        <table>
          <tbody>
            {lines.map((line, index) => (
              <DiffRow key={index} line={line} highlight={highlight} />
            ))}
          </tbody>
        </table>
      </div>
      {lines.length < file.lines.length && (
        <Button tone="quiet" onPress={() => setAll(true)}>
          {t("Show all lines", "Zobrazit všechny řádky")}
        </Button>
      )}
      {file.cut && folder && file.change !== "removed" && (
        <Button tone="quiet" onPress={() => openFile(`${folder}/${file.path}`)}>
          {t("Open", "Otevřít")}
        </Button>
      )}
    </details>
  );
});

/** Copies only the text of the lines, without line numbers, signs and words for screen readers. */
function copyLines(event: ClipboardEvent<HTMLElement>) {
  const selection = getSelection()!;
  if (selection.isCollapsed) return;
  const selected = selection.getRangeAt(0).cloneContents();
  for (const hidden of selected.querySelectorAll("td:not([data-line]), .only-spoken")) hidden.remove();
  const lines = [...selected.querySelectorAll("tr")].map(({ textContent }) => textContent);
  event.clipboardData.setData("text/plain", lines.length > 0 ? lines.join("\n") : selected.textContent);
  event.preventDefault();
}

function Files({ files, isProposal = false, folder }: { files: FileDiff[]; isProposal?: boolean; folder?: string }) {
  const [all, setAll] = useState(isProposal);
  const shown = all ? files : files.slice(0, firstFiles);
  return (
    <div className={css.diff} data-pieces={isProposal || undefined} onCopy={copyLines}>
      {shown.map((file, index) => (
        <FileChanges
          key={`${file.path}-${index}`}
          file={file}
          open={isProposal || files.length <= 3 || index === 0}
          whole={isProposal}
          folder={folder}
        />
      ))}
      {shown.length < files.length && (
        <Button tone="quiet" onPress={() => setAll(true)}>
          {t("{0} more", "Dalších: {0}", files.length - shown.length)}
        </Button>
      )}
    </div>
  );
}

interface Props extends Pick<Task, "changes"> {
  text: string;
  /** The folder with the files. */
  folder?: string;
}

/** Shows the output of `git diff`. */
export function Diff({ text, changes, folder }: Props) {
  const files = useMemo(() => readDiff(text, changes ?? []), [text, changes]);
  return <Files files={files} folder={folder} />;
}

/** Shows proposed changes completely, for the user to approve. Their lines have no numbers. */
export const ProposedChanges = ({ files }: { files: FileDiff[] }) => <Files isProposal files={files} />;
