import { useState } from "react";
import { useUnsaved } from "../../bridge/drafts";
import { type Draft, type Kind, firstDraft, requestOf } from "./draft";
import { type LibraryCopy, type Library, isSame, isWorking, latestJobFor, useLengths } from "./media";

const noLengths: Record<string, number> = {};

/** Returns the user's choices, and what has been made with exactly these. */
export function useEditing(kind: Kind, given: LibraryCopy[], library: Library) {
  const ids = given.map(({ id }) => id);
  const first = firstDraft(kind, ids);
  // A file that was made opens in its own shape, and is its own result until the user changes something.
  const made = given.length === 1 && given[0]!.mediaJobId ? given[0]! : undefined;
  if (made?.format) Object.assign(first, { shapes: [made.format], seen: made.format });

  const { draft: chosen, change } = useUnsaved<Draft>(`library/${kind}/${ids.join("/")}`, first);
  const [current, setCurrent] = useState(0);
  const pieces = chosen.sources.flatMap((id) => given.find((copy) => copy.id === id) ?? []);
  const piece = pieces[current] ?? pieces[0]!;
  const draft = { ...chosen, ...chosen.focuses?.[piece.id] };
  const known = useLengths(pieces);
  const lengths = known ?? noLengths;

  const request = requestOf(kind, chosen, pieces, lengths);
  const job = known && latestJobFor(library.jobs, request);
  const isMade = (copy: LibraryCopy) => job?.status === "ready" && job.outputs?.some(({ id }) => id === copy.id);
  const results =
    made && isSame(request, requestOf(kind, first, pieces, lengths))
      ? [made]
      : (library.copies?.filter(isMade).toReversed() ?? []);
  const inShape = results.filter(({ format }) => format === draft.previewShape);
  const shown = inShape.length > 0 ? inShape : results;

  return {
    kind,
    /** Includes the focus of the current piece. */
    draft,
    change: ({ focusX, focusY, ...more }: Partial<Draft>) => {
      if (focusX === undefined || focusY === undefined) return change(more);
      const focus = { focusX, focusY };
      const hasOwn = kind === "photos" && pieces.length > 1;
      change({ ...more, ...(hasOwn ? { focuses: { ...chosen.focuses, [piece.id]: focus } } : focus) });
    },
    pieces,
    piece,
    current,
    setCurrent,
    /** Lengths of the videos in seconds, by id. */
    lengths,
    isMeasured: known !== undefined,
    request,
    job,
    works: job !== undefined && isWorking(job),
    made,
    /** In the current shape if there are any, otherwise all. */
    results: shown,
    result: shown[Math.min(current, shown.length - 1)],
  };
}

export type Editing = ReturnType<typeof useEditing>;
