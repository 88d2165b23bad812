import { useEffect, useState } from "react";
import { dropChosen, moveDraft, useDraft } from "../../bridge/drafts";
import type { Agent } from "../../bridge/records";
import { createStore, useStore } from "../../bridge/store";
import { useFileDrop } from "../../bridge/useFileDrop";
import { currentPlace, stillHere } from "../../frame/place";
import { Composer } from "../../parts/Composer";
import { fileName } from "../../parts/FileChip";
import { Problem } from "../../parts/Page";
import { Status } from "../../parts/Status";
import { report } from "../../parts/Toast";
import { withoutSent } from "../../parts/withoutSent";
import { t } from "../../texts";
import { Members, TeamButton } from "../team/Members";
import { Preview } from "../team/Preview";
import { type Place as TeamPlace, useTeam } from "../team/useTeam";
import { After, useWorkElsewhere } from "./After";
import { AskingHint } from "./AskingHint";
import { Attach, Attached } from "./Attached";
import { Choice } from "./Choice";
import { LimitHint } from "./LimitHint";
import css from "./chat.module.css";
import { useFiles } from "./files";
import { Templates } from "./Templates";
import type { ChatChoice } from "./sending";

interface Props {
  /** Key of the draft: the chat's id, or "new". */
  place: string;
  agent: Agent | undefined;
  /** The account that continues the chat, unless the user or the agent has chosen another one. */
  account?: string;
  choice: ChatChoice;
  onChoice: (choice: ChatChoice) => unknown;
  placeholder: string;
  /** Returns the id of the chat that received the message. `after` is the run that has to succeed first. */
  onSend: (text: string, files: string[], after?: string) => Promise<string>;
  onStop?: () => unknown;
  /** Set if the message can also be sent to a team. */
  team?: TeamPlace;
}

/** Keys of the drafts that are being sent. Prevents sending one twice when the user leaves the page and returns. */
const underWay = createStore<readonly string[]>([]);

/** Field for writing to an agent. Text and files are kept until they have been received. */
export function Write({
  place,
  agent,
  account,
  choice,
  onChoice,
  placeholder,
  onSend,
  onStop,
  team: teamPlace,
}: Props) {
  const [text, write] = useDraft(place);
  const files = useFiles(place);
  const sending = useStore(underWay).includes(place);
  const [problem, setProblem] = useState<unknown>();
  const over = useFileDrop(files.add);
  const team = useTeam(teamPlace, place);
  const [after, waitFor] = useDraft(`${place}/after`);
  useEffect(() => () => dropChosen(place), [place]);
  const elsewhere = useWorkElsewhere(agent, place, after);
  const waits = elsewhere !== undefined && after === elsewhere.id;

  /** Sends the message. `work` returns the id of the chat that received it, undefined if none did. */
  const deliver = async (work: () => Promise<string | undefined>) => {
    underWay.set((places) => [...places, place]);
    setProblem(undefined);
    const isHere = stillHere();
    write(text); // a text that Tavrel has prefilled becomes the user's own
    try {
      const chat = await work();
      if (!chat) return;
      write(withoutSent(text));
      files.paths.forEach(files.remove);
      waitFor("");
      if (chat !== place && currentPlace().rest[0] === chat) moveDraft(place, chat);
      dropChosen(place);
    } catch (failure) {
      (isHere() ? setProblem : report)(failure);
      void files.look();
    } finally {
      underWay.set((places) => places.filter((one) => one !== place));
    }
  };
  const askTeam = async () => {
    await team.ask(text, files.paths);
    return undefined;
  };
  const send = () =>
    files.problem
      ? files.look()
      : deliver(() => (team.on ? askTeam() : onSend(text, files.paths, waits ? after : undefined)));

  return (
    <div className={css.write} data-over={over || undefined}>
      {problem !== undefined && <Problem problem={problem} />}
      <Status className="only-spoken">
        {files.paths.length > 0 && t("Attached: {0}", "Přiloženo: {0}", files.paths.map(fileName).join(", "))}
      </Status>
      {files.unseen.length > 0 && (
        <Status className={css.hint}>
          {t(
            "Agents only get {0} as a file: this system can't convert it to a picture they can see. Save it as a JPEG to show it to them.",
            "Agenti dostanou {0} jen jako soubor: tento systém ho neumí převést na obrázek, na který by se mohli podívat. Uložte ho jako JPEG a uvidí ho.",
            files.unseen.map(fileName).join(", "),
          )}
        </Status>
      )}
      {team.scope?.objective === text ? (
        <Preview team={team} scope={team.scope} onStart={() => deliver(team.start)} />
      ) : (
        team.on && <Members team={team} lead={teamPlace!.lead} />
      )}
      <LimitHint chosen={choice.accountId || agent?.accountId || account} />
      {agent && <AskingHint agent={agent} chosen={choice.accountId} />}
      {agent && elsewhere && !team.on && (
        <After
          task={elsewhere}
          name={agent.name}
          waits={waits}
          onChange={(waits) => waitFor(waits ? elsewhere.id : "")}
        />
      )}
      <Composer
        label={placeholder}
        placeholder={over ? t("Drop the files here", "Pusťte soubory sem") : placeholder}
        text={text}
        onChange={write}
        onSend={send}
        sending={sending}
        onStop={onStop}
        onPaste={files.paste}
        above={files.paths.length > 0 && <Attached files={files} />}
      >
        <Attach files={files} />
        <Templates text={text} onChange={write} />
        {teamPlace && <TeamButton team={team} />}
        {!team.on && <Choice choice={choice} agent={agent} onChange={onChoice} />}
      </Composer>
    </div>
  );
}
