import { ChevronDown, ChevronUp, X } from "lucide-react";
import { type RefObject, useEffect, useMemo, useState } from "react";
import { IconButton } from "../../components/Button";
import { SearchField } from "../../components/Field";
import { Status } from "../../components/Status";
import type { ListHandle } from "../../components/VirtualList";
import { formatNumber, t } from "../../texts";
import { splitWords } from "../../texts/textSearch";
import css from "./chat.module.css";
import { findMatches, useHighlight } from "./searchHighlight";
import type { Entry } from "./timeline";
import { focusMessageField } from "./focusMessageField";

interface Props {
  entries: readonly Entry[];
  list: RefObject<ListHandle | null>;
  onClose: () => void;
}

/** Search within the open chat. Starts at the newest match. */
export function ChatSearch({ entries, list, onClose }: Props) {
  const [text, setText] = useState("");
  const words = useMemo(() => splitWords(text), [text]);
  const matches = useMemo(() => findMatches(entries, words), [entries, words]);
  const [back, setBack] = useState(0);
  useHighlight(words);
  const at = matches.length - 1 - back;
  const step = (by: number) => matches.length > 0 && setBack((back - by + matches.length) % matches.length);
  const match = matches[at];
  useEffect(() => {
    if (match !== undefined) list.current?.show(match);
  }, [match, text]);
  const close = () => {
    onClose();
    focusMessageField();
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
        {words.length > 0 && `${formatNumber(matches.length && back + 1)} / ${formatNumber(matches.length)}`}
      </Status>
      <IconButton size="small" icon={ChevronUp} label={t("Earlier", "Dřívější")} onPress={() => step(-1)} />
      <IconButton size="small" icon={ChevronDown} label={t("Later", "Pozdější")} onPress={() => step(1)} />
      <IconButton size="small" icon={X} label={t("Close the search", "Zavřít hledání")} onPress={close} />
    </search>
  );
}
