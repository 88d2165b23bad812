import { useEffect, useRef } from "react";
import { methodOf } from "../../bridge/methods";
import { SentTextDetails } from "../../components/Approval";
import { QuestionCard } from "../../components/QuestionCard";
import { Avatar } from "../../components/Avatar";
import { Code } from "../../components/Code";
import { describePermission } from "../../components/permission";
import { Status } from "../../components/Status";
import { t } from "../../texts";
import { nameOfRoute } from "../accounts/models";
import { canLeaveFolder } from "../agents/rights";
import type { Member, Scope } from "./team";
import css from "./team.module.css";
import type { Team } from "./useTeam";

function Rights({ member, scope }: { member: Member; scope: Scope }) {
  const { agent, account, model, backups } = member;
  const rights = describePermission(
    {
      executionMode: member.permission === "work" ? "work" : "chat",
      access: member.access,
      workingFolderCanonical: scope.workFolder,
    },
    methodOf(account).decides === "program",
  );
  const more = backups.map(({ alias }) => alias).join(", ");
  return (
    <li>
      <Avatar face={agent.avatar} size={30} />
      <div>
        <strong>{agent.name}</strong> <small>{nameOfRoute([account], { accountId: account.id, model })}</small>
        <p>
          {member.permission === "work"
            ? rights
            : t("Only reads and writes text; changes no files.", "Jen čte a píše text, soubory nemění.")}{" "}
          {more &&
            t(
              "When the account reaches its limit, it continues with {0}.",
              "Až se účet vyčerpá, pokračuje přes {0}.",
              more,
            )}
        </p>
      </div>
    </li>
  );
}

/** Shows what a team may see and do, before it starts. */
export function Preview({ team, scope, onStart }: { team: Team; scope: Scope; onStart: () => Promise<unknown> }) {
  const { lead, workers, chat } = scope;
  const members = [lead, ...workers];
  const usuallyCopies = members.some(({ agent, permission }) => permission === "work" && agent.isolated);
  const usuallyHasSetup = members.some(
    ({ agent }) => canLeaveFolder(agent.permission) && (agent.personalSetup ?? true),
  );
  // In a low window, the question would otherwise appear out of sight.
  const frame = useRef<HTMLDivElement>(null);
  useEffect(() => void frame.current?.scrollIntoView({ block: "nearest" }), []);
  return (
    <div ref={frame}>
      <QuestionCard
        title={t("This team will work on it", "Na tom bude pracovat tento tým")}
        answers={[
          { label: t("Start the team", "Spustit tým"), tone: "agent", onPress: onStart },
          { label: t("Not yet", "Ještě ne"), onPress: team.close },
        ]}
      >
        {team.changed && (
          <Status className={css.changed}>
            {t(
              "Something has changed since you looked. Please read it again.",
              "Od chvíle, kdy jste to četli, se něco změnilo. Přečtěte si to prosím znovu.",
            )}
          </Status>
        )}
        <div className={css.scope} tabIndex={0}>
          <ul role="list" className={css.rights}>
            {members.map((member) => (
              <Rights key={member.agent.id} member={member} scope={scope} />
            ))}
          </ul>
          <small>
            {t(
              "Everyone gets your message, what is known about the project, its boards, the attached files and the others' results. Only {0} sees the latest part of this chat.",
              "Všichni dostanou vaši zprávu, to, co se ví o projektu, jeho nástěnky, přiložené soubory a výsledky ostatních. Poslední část tohoto chatu uvidí jen {0}.",
              lead.agent.name,
            )}
          </small>
          {usuallyCopies && (
            <small>
              {t(
                "In a team, nobody works on a copy: everyone changes the same folder directly.",
                "V týmu nikdo nepracuje na kopii: všichni mění přímo stejnou složku.",
              )}
            </small>
          )}
          {usuallyHasSetup && (
            <small>
              {t(
                "In a team, only agents for whom {0} chooses one of your plugins use your own setup.",
                "Vaše vlastní nastavení dostanou v týmu jen ti, kterým {0} vybere některý z vašich pluginů.",
                lead.agent.name,
              )}
            </small>
          )}
          <SentTextDetails>
            {() => (
              <>
                {chat && <Code showAll text={chat} language={lead.agent.name} />}
                <Code showAll text={lead.projectContext.trim()} language={t("Project", "Projekt")} />
              </>
            )}
          </SentTextDetails>
        </div>
      </QuestionCard>
    </div>
  );
}
