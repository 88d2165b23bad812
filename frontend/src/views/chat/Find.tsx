import { ChevronDown, ChevronUp, X } from "lucide-react";
import { type RefObject, useEffect, useMemo, useState } from "react";
import { IconButton } from "../../parts/Button";
import { SearchField } from "../../parts/Field";
import { Status } from "../../parts/Status";
import type { ListHandle } from "../../parts/VirtualList";
import { formatNumber, t } from "../../texts";
import { wordsOf } from "../../texts/plain";
import css from "./chat.module.css";
import { placesOf, useMarks } from "./found";
import type { Entry } from "./timeline";
import { writeOn } from "./writeOn";

interface Props {
  entries: readonly Entry[];
  list: RefObject<ListHandle | null>;
  onClose: () => void;
}

/** Search within the open chat. Starts at the newest match. */
export function Find({ entries, list, onClose }: Props) {
  const [text, setText] = useState("");
  const words = useMemo(() => wordsOf(text), [text]);
  const places = useMemo(() => placesOf(entries, words), [entries, words]);
  const [back, setBack] = useState(0);
  useMarks(words);
  const at = places.length - 1 - back;
  const step = (by: number) => places.length > 0 && setBack((back - by + places.length) % places.length);
  const place = places[at];
  useEffect(() => {
    if (place !== undefined) list.current?.show(place);
  }, [place, text]);
  const close = () => {
    onClose();
    writeOn();
  };
  return (
    <search
      className={css.find}
      onKeyDownCapture={(event) => {
        if (event.key !== "Escape") return;
        event.stopPropagation(); // otherwise, Escape would only clear the field
        close();
      }}
    >
      <SearchField
        autoFocus
        label={t("Search this chat", "Hledat v tomto chatu")}
        value={text}
        onChange={(next) => (setText(next), setBack(0))}
        onKeyDown={(event) => event.key === "Enter" && step(event.shiftKey ? 1 : -1)}
      />
      <Status>
        {words.length > 0 && `${formatNumber(places.length && back + 1)} / ${formatNumber(places.length)}`}
      </Status>
      <IconButton size="small" icon={ChevronUp} label={t("Earlier", "Dřívější")} onPress={() => step(-1)} />
      <IconButton size="small" icon={ChevronDown} label={t("Later", "Pozdější")} onPress={() => step(1)} />
      <IconButton size="small" icon={X} label={t("Close the search", "Zavřít hledání")} onPress={close} />
    </search>
  );
}
