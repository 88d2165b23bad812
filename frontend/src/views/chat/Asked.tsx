import { Pencil } from "lucide-react";
import { memo, useId, useState } from "react";
import { useDraft } from "../../bridge/drafts";
import type { Task } from "../../bridge/records";
import { askedOf, withoutHeading } from "../../bridge/runs";
import { useWholeRun } from "../../bridge/wholeRuns";
import { Button, IconButton } from "../../parts/Button";
import { CopyButton } from "../../parts/Code";
import { Markdown } from "../../parts/Markdown";
import { t } from "../../texts";
import { SentBy } from "../together/Colleague";
import { Files } from "./Files";
import { Rewrite, type Rewritten } from "./Rewrite";
import { type VersionChoice, Versions } from "./Versions";
import css from "./chat.module.css";
import type { Asked as Entry } from "./timeline";

const longest = 1400;
const nobody = { id: "" } as Task;

interface Props {
  chat: string;
  entry: Entry;
  versions: VersionChoice | undefined;
  /** Undefined while an agent or a team works in the chat. */
  onRewrite: ((message: Rewritten) => Promise<unknown>) | undefined;
}

/** A message from the user or another agent. */
export const Asked = memo(function Asked({ chat, entry, versions, onRewrite }: Props) {
  const { files, added, from, task } = entry;
  const run = useWholeRun(task ?? nobody);
  const written = task ? askedOf(run) : entry.text;
  const text = from ? withoutHeading(written) : written;
  const id = useId();
  const [whole, setWhole] = useState(false);
  const [anew, writeAnew] = useDraft(`${chat}/${entry.key}`);
  const [writing, setWriting] = useState(false);
  const cut = !whole && text.length > longest;
  const rewrite = (isOpen: boolean) => {
    writeAnew(isOpen ? entry.text : "");
    setWriting(isOpen);
  };
  // An edit is kept while the list shows other messages or an agent works. When it reappears, it doesn't take the focus
  // from another text field.
  if ((writing || anew) && onRewrite)
    return (
      <Rewrite
        entry={entry}
        text={anew}
        autoFocus={writing && !document.activeElement?.matches("textarea")}
        onChange={writeAnew}
        onSend={onRewrite}
        onClose={() => rewrite(false)}
      />
    );
  const name = from ? t("From {0}", "Píše {0}", from.agent.agentName) : t("You wrote", "Napsali jste");
  return (
    <article className={css.asked} data-from={from && true} aria-label={name} aria-describedby={id}>
      <h2 className="only-spoken">{name}</h2>
      {from && <SentBy from={from} />}
      <Files files={files} />
      {text && (
        <div>
          <Markdown id={id} typed={!from} text={cut ? `${text.slice(0, longest)}…` : text} />
          {cut && (
            <Button size="small" tone="quiet" onPress={() => setWhole(true)}>
              {t("Show full message", "Zobrazit celou zprávu")}
            </Button>
          )}
        </div>
      )}
      <footer>
        {added && <small>{t("added while the agent worked", "doplněno během práce")}</small>}
        {versions && <Versions {...versions} />}
        {onRewrite && entry.message && !added && !from && (
          <IconButton size="small" icon={Pencil} label={t("Edit", "Upravit")} onPress={() => rewrite(true)} />
        )}
        <CopyButton text={text} label={t("Copy the message", "Kopírovat zprávu")} />
      </footer>
    </article>
  );
});
