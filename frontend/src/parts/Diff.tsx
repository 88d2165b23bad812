import { memo, useMemo, useState } from "react";
import { t } from "../texts";
import { Badge } from "./Badge";
import { Button } from "./Button";
import css from "./Diff.module.css";
import { type FileDiff, readDiff } from "./diff";

const firstLines = 400;

const changes: Record<FileDiff["change"], () => string | undefined> = {
  changed: () => undefined,
  added: () => t("new", "nový"),
  removed: () => t("deleted", "smazaný"),
  moved: () => t("moved", "přesunutý"),
};

const FileChanges = memo(function FileChanges({ file, open }: { file: FileDiff; open: boolean }) {
  const [all, setAll] = useState(false);
  const lines = all ? file.lines : file.lines.slice(0, firstLines);
  const change = changes[file.change]();
  const name = file.from ? `${file.from} → ${file.path}` : file.path;
  return (
    <details className={css.file} open={open}>
      <summary>
        <span className={css.path} title={name}>
          <bdi>{name}</bdi>
        </span>
        {change && <Badge>{change}</Badge>}
        <span className={css.sums}>
          <ins>+{file.added}</ins> <del>−{file.removed}</del>
        </span>
      </summary>
      {file.binary && (
        <p className={css.note}>
          {t(
            "This file is not text, so its content is not shown.",
            "Tento soubor není textový, jeho obsah se nezobrazuje.",
          )}
        </p>
      )}
      <div className={css.lines} tabIndex={0}>
        <table>
          <tbody>
            {lines.map((line, index) => (
              <tr key={index} data-kind={line.kind}>
                <td>{line.before}</td>
                <td>{line.after}</td>
                <td>{line.kind === "gap" ? `⋯ ${line.text}` : line.text || " "}</td>
              </tr>
            ))}
          </tbody>
        </table>
      </div>
      {lines.length < file.lines.length && (
        <Button tone="quiet" onPress={() => setAll(true)}>
          {t("Show all lines", "Zobrazit všechny řádky")}
        </Button>
      )}
    </details>
  );
});

interface Props {
  text: string;
  /** Pieces whose place in the file nobody knows: the lines have no numbers. */
  pieces?: boolean;
}

/** What changed in the files, from the text of `git diff`. */
export function Diff({ text, pieces }: Props) {
  const files = useMemo(() => readDiff(text), [text]);
  return (
    <div className={css.diff} data-pieces={pieces || undefined}>
      {files.map((file, index) => (
        <FileChanges key={`${file.path}-${index}`} file={file} open={files.length <= 3 || index === 0} />
      ))}
    </div>
  );
}
