import { Remove } from "../../parts/Remove";
import { report } from "../../parts/Toast";
import { counted, t } from "../../texts";
import { explain } from "../../texts/problems";
import { type Failure, forgetLeftOut, reasons } from "./adding";
import { type Copy, type Library, removeCopy } from "./media";

interface Props {
  copies: readonly Copy[];
  library: Library;
  onClose: () => void;
}

/** Asks before photos and videos are removed from the library. Shows why some could not be removed. */
export function RemoveCopies({ copies, library, onClose }: Props) {
  const remove = async () => {
    const failures: Failure[] = [];
    for (const { id, name } of copies)
      await removeCopy(id).catch((problem) => failures.push({ name, words: explain(problem) }));
    await library.reload();
    forgetLeftOut();
    reasons(failures).forEach(report);
  };
  return (
    <Remove
      name={
        copies.length === 1
          ? copies[0]!.name
          : counted(copies.length, ["{0} file", "{0} files"], ["{0} soubor", "{0} soubory", "{0} souborů"])
      }
      lead={t(
        "Only the copies in this library are removed. Your own files stay where they are.",
        "Odebere se jen to, co je v této knihovně. Vaše vlastní soubory zůstanou, kde jsou.",
      )}
      onRemove={remove}
      onClose={onClose}
    />
  );
}
