import { type ClipboardEvent, type ReactNode, memo, useEffect, useMemo, useState } from "react";
import type { Task } from "../bridge/records";
import { t } from "../texts";
import { Badge } from "./Badge";
import { Button } from "./Button";
import css from "./Diff.module.css";
import { type DiffLine, type FileDiff, readDiff } from "./diff";
import { openFile } from "./madeFiles";
import { showInLine, showUnseen } from "./unseen";

const firstFiles = 1000;
const firstLines = 400;

const changes: Record<FileDiff["change"], () => string | undefined> = {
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

function Line({ line: { kind, text, before, after }, colour }: { line: DiffLine; colour: Colour }) {
  const { sign, spoken } = signs[kind] ?? {};
  const shown = showUnseen(text);
  return (
    <tr data-kind={kind}>
      <td>{before}</td>
      <td>{after}</td>
      <td>
        <span aria-hidden>{sign}</span>
      </td>
      <td data-line>
        {spoken && <span className="only-spoken">{spoken()}:&nbsp;</span>}
        {kind === "gap" ? `⋯ ${shown}` : shown ? colour(shown) : " "}
      </td>
    </tr>
  );
}

type Colour = (line: string) => ReactNode;

const plain: Colour = (line) => line;

/** Returns a highlighter for the file's language once it is loaded. Each line is highlighted on its own. */
function useColour(wanted: boolean, path: string): Colour {
  const [colour, setColour] = useState<Colour>(() => plain);
  const language = /\.(\w+)$/.exec(path)?.[1]?.toLowerCase();
  useEffect(() => {
    if (!wanted || !language) return;
    let gone = false;
    void import("./highlight").then(({ colourLine }) => !gone && setColour(() => colourLine(language)));
    return () => void (gone = true);
  }, [wanted, language]);
  return colour;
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
  const change = changes[file.change]();
  const colour = useColour(open, file.path);
  const name = showInLine(file.from ? `${file.from} → ${file.path}` : file.path);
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
              <Line key={index} line={line} colour={colour} />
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
  const marked = selection.getRangeAt(0).cloneContents();
  for (const aside of marked.querySelectorAll("td:not([data-line]), .only-spoken")) aside.remove();
  const lines = [...marked.querySelectorAll("tr")].map(({ textContent }) => textContent);
  event.clipboardData.setData("text/plain", lines.length > 0 ? lines.join("\n") : marked.textContent);
  event.preventDefault();
}

function Files({ files, pieces = false, folder }: { files: FileDiff[]; pieces?: boolean; folder?: string }) {
  const [all, setAll] = useState(pieces);
  const shown = all ? files : files.slice(0, firstFiles);
  return (
    <div className={css.diff} data-pieces={pieces || undefined} onCopy={copyLines}>
      {shown.map((file, index) => (
        <FileChanges
          key={`${file.path}-${index}`}
          file={file}
          open={pieces || files.length <= 3 || index === 0}
          whole={pieces}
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
export const Pieces = ({ files }: { files: FileDiff[] }) => <Files pieces files={files} />;
