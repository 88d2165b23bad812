import { Pencil } from "lucide-react";
import { memo, useId, useState } from "react";
import { useDraft } from "../../bridge/drafts";
import type { Task } from "../../bridge/records";
import { userPromptOf, withoutHeading } from "../../bridge/runs";
import { useWholeRun } from "../../bridge/wholeRuns";
import { Button, IconButton } from "../../components/Button";
import { CopyButton } from "../../components/Code";
import { Markdown } from "../../components/Markdown";
import { t } from "../../texts";
import { SenderHeader } from "../runResults/AskedAgents";
import { MessageFiles } from "./MessageFiles";
import { MessageEditor, type EditedMessage } from "./MessageEditor";
import { type VersionChoice, Versions } from "./Versions";
import css from "./chat.module.css";
import type { RequestEntry } from "./timeline";

const maxLength = 1400;
const noTask = { id: "" } as Task;

interface Props {
  chat: string;
  entry: RequestEntry;
  versions: VersionChoice | undefined;
  /** Undefined while an agent or a team works in the chat. */
  onRewrite: ((message: EditedMessage) => Promise<unknown>) | undefined;
}

/** A message from the user or another agent. */
export const RequestMessage = memo(function RequestMessage({ chat, entry, versions, onRewrite }: Props) {
  const { files, added, from, task } = entry;
  const run = useWholeRun(task ?? noTask);
  const written = task ? userPromptOf(run) : entry.text;
  const text = from ? withoutHeading(written) : written;
  const id = useId();
  const [whole, setWhole] = useState(false);
  const [editedText, setEditedText] = useDraft(`${chat}/${entry.key}`);
  const [writing, setWriting] = useState(false);
  const cut = !whole && text.length > maxLength;
  const rewrite = (isOpen: boolean) => {
    setEditedText(isOpen ? entry.text : "");
    setWriting(isOpen);
  };
  // An edit is kept while the list shows other messages or an agent works. When it reappears, it doesn't take the focus
  // from another text field.
  if ((writing || editedText) && onRewrite)
    return (
      <MessageEditor
        entry={entry}
        text={editedText}
        autoFocus={writing && !document.activeElement?.matches("textarea")}
        onChange={setEditedText}
        onSend={onRewrite}
        onClose={() => rewrite(false)}
      />
    );
  const name = from ? t("From {0}", "Píše {0}", from.agent.agentName) : t("You wrote", "Napsali jste");
  return (
    <article className={css.asked} data-from={from && true} aria-label={name} aria-describedby={id}>
      <h2 className="only-spoken">{name}</h2>
      {from && <SenderHeader from={from} />}
      <MessageFiles files={files} />
      {text && (
        <div>
          <Markdown id={id} keepLineBreaks={!from} text={cut ? `${text.slice(0, maxLength)}…` : text} />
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
