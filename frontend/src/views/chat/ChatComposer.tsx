import { useEffect, useState } from "react";
import { dropDraftOptions, moveDraft, useDraft } from "../../bridge/drafts";
import type { Agent } from "../../bridge/records";
import { createStore, useStore } from "../../bridge/store";
import { useFileDrop } from "../../bridge/useFileDrop";
import { currentRoute, createRouteCheck } from "../../frame/route";
import { Composer } from "../../components/Composer";
import { fileName } from "../../components/FileChip";
import { Problem } from "../../components/Page";
import { Status } from "../../components/Status";
import { report } from "../../components/Toast";
import { removeSentText } from "../../components/removeSentText";
import { t } from "../../texts";
import { Members, TeamButton } from "../team/Members";
import { Preview } from "../team/Preview";
import { type TeamTarget, useTeam } from "../team/useTeam";
import { WaitForRun, useRunInOtherChat } from "./WaitForRun";
import { PermissionHint } from "./PermissionHint";
import { AttachMenu, AttachedFiles } from "./AttachedFiles";
import { ModelSelection } from "./ModelSelection";
import { LimitHint } from "./LimitHint";
import css from "./chat.module.css";
import { useAttachments } from "./attachments";
import { Templates } from "./Templates";
import type { ChatChoice } from "./sendMessage";

interface Props {
  /** Key of the draft: the chat's id, or "new". */
  draftKey: string;
  agent: Agent | undefined;
  /** The account that continues the chat, unless the user or the agent has chosen another one. */
  account?: string;
  choice: ChatChoice;
  onChoice: (choice: ChatChoice) => unknown;
  placeholder: string;
  /** Returns the id of the chat that received the message. `awaitedRun` is the run that has to succeed first. */
  onSend: (text: string, files: string[], awaitedRun?: string) => Promise<string>;
  onStop?: () => unknown;
  /** Set if the message can also be sent to a team. */
  team?: TeamTarget;
}

/** Keys of the drafts that are being sent. Prevents sending one twice when the user leaves the page and returns. */
const draftsBeingSent = createStore<readonly string[]>([]);

/** Field for writing to an agent. Text and files are kept until they have been received. */
export function ChatComposer({
  draftKey,
  agent,
  account,
  choice,
  onChoice,
  placeholder,
  onSend,
  onStop,
  team: teamTarget,
}: Props) {
  const [text, write] = useDraft(draftKey);
  const files = useAttachments(draftKey);
  const sending = useStore(draftsBeingSent).includes(draftKey);
  const [problem, setProblem] = useState<unknown>();
  const over = useFileDrop(files.add);
  const team = useTeam(teamTarget, draftKey);
  const [awaitedRun, setAwaitedRun] = useDraft(`${draftKey}/after`);
  useEffect(() => () => dropDraftOptions(draftKey), [draftKey]);
  const otherRun = useRunInOtherChat(agent, draftKey, awaitedRun);
  const waits = otherRun !== undefined && awaitedRun === otherRun.id;

  /** Sends the message. `work` returns the id of the chat that received it, undefined if none did. */
  const deliver = async (work: () => Promise<string | undefined>) => {
    draftsBeingSent.set((keys) => [...keys, draftKey]);
    setProblem(undefined);
    const isHere = createRouteCheck();
    write(text); // a text that Tavrel has prefilled becomes the user's own
    try {
      const chat = await work();
      if (!chat) return;
      write(removeSentText(text));
      files.paths.forEach(files.remove);
      setAwaitedRun("");
      if (chat !== draftKey && currentRoute().rest[0] === chat) moveDraft(draftKey, chat);
      dropDraftOptions(draftKey);
    } catch (failure) {
      (isHere() ? setProblem : report)(failure);
      void files.recheck();
    } finally {
      draftsBeingSent.set((keys) => keys.filter((one) => one !== draftKey));
    }
  };
  const askTeam = async () => {
    await team.preview(text, files.paths);
    return undefined;
  };
  const send = () =>
    files.problem
      ? files.recheck()
      : deliver(() => (team.on ? askTeam() : onSend(text, files.paths, waits ? awaitedRun : undefined)));

  return (
    <div className={css.write} data-over={over || undefined}>
      {problem !== undefined && <Problem problem={problem} />}
      <Status className="only-spoken">
        {files.paths.length > 0 && t("Attached: {0}", "Přiloženo: {0}", files.paths.map(fileName).join(", "))}
      </Status>
      {files.unconvertedPhotos.length > 0 && (
        <Status className={css.hint}>
          {t(
            "Agents only get {0} as a file: this system can't convert it to a picture they can see. Save it as a JPEG to show it to them.",
            "Agenti dostanou {0} jen jako soubor: tento systém ho neumí převést na obrázek, na který by se mohli podívat. Uložte ho jako JPEG a uvidí ho.",
            files.unconvertedPhotos.map(fileName).join(", "),
          )}
        </Status>
      )}
      {team.scope?.objective === text ? (
        <Preview team={team} scope={team.scope} onStart={() => deliver(team.start)} />
      ) : (
        team.on && <Members team={team} lead={teamTarget!.lead} />
      )}
      <LimitHint chosen={choice.accountId || agent?.accountId || account} />
      {agent && <PermissionHint agent={agent} chosen={choice.accountId} />}
      {agent && otherRun && !team.on && (
        <WaitForRun
          task={otherRun}
          name={agent.name}
          waits={waits}
          onChange={(waits) => setAwaitedRun(waits ? otherRun.id : "")}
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
        above={files.paths.length > 0 && <AttachedFiles files={files} />}
      >
        <AttachMenu files={files} />
        <Templates text={text} onChange={write} />
        {teamTarget && <TeamButton team={team} />}
        {!team.on && <ModelSelection choice={choice} agent={agent} onChange={onChoice} />}
      </Composer>
    </div>
  );
}
