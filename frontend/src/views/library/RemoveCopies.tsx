import { RemoveDialog } from "../../components/RemoveDialog";
import { report } from "../../components/Toast";
import { counted, t } from "../../texts";
import { explain } from "../../texts/problems";
import { type AddFailure, clearAddProblems, describeFailures } from "./addFiles";
import { type LibraryCopy, type Library, removeCopy } from "./media";

interface Props {
  copies: readonly LibraryCopy[];
  library: Library;
  onClose: () => void;
}

/** Asks before photos and videos are removed from the library. Shows why some could not be removed. */
export function RemoveCopies({ copies, library, onClose }: Props) {
  const remove = async () => {
    const failures: AddFailure[] = [];
    for (const { id, name } of copies)
      await removeCopy(id).catch((problem) => failures.push({ name, reason: explain(problem) }));
    await library.reload();
    clearAddProblems();
    describeFailures(failures).forEach(report);
  };
  return (
    <RemoveDialog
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
