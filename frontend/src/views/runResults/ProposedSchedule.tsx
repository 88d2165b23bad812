import { useState } from "react";
import { call } from "../../bridge/call";
import type { Setting } from "../../bridge/records";
import { refreshWorkspace, useWorkspace } from "../../bridge/workspace";
import { linkTo } from "../../frame/route";
import { QuestionCard } from "../../components/QuestionCard";
import { Toggle } from "../../components/Choice";
import { Problem } from "../../components/Page";
import { PlainText } from "../../components/PlainText";
import { formatDateTime, t, useMinuteTick } from "../../texts/index";
import { Rights } from "../schedules/Rights";
import { type Schedule, immediateStartInWords, editProposed, whenInWords } from "../schedules/schedules";

export interface ScheduleProposal extends Setting, Omit<Schedule, "id"> {
  status: "pending" | "edited" | "confirmed" | "cancelled";
  scheduleId?: string;
}

/** Asks whether an agent may start by itself at set times, and shows what it may do then. */
function ScheduleQuestion({ proposal }: { proposal: ScheduleProposal }) {
  const [startsAutomatically, setStartsAutomatically] = useState(true);
  const [problem, setProblem] = useState<unknown>();
  useMinuteTick(); // the question can stay open all day
  const agent = useWorkspace(({ agents }) => agents.find(({ id }) => id === proposal.agentId));
  const when = [
    whenInWords(proposal as unknown as Schedule),
    proposal.endAt && t("Until {0}", "Do {0}", formatDateTime(proposal.endAt)),
  ]
    .filter(Boolean)
    .join(" · ");
  const startNotice = immediateStartInWords({ ...proposal, enabled: true });
  const answer = async (action: "confirm" | "edit" | "dismiss") => {
    try {
      const payload = {
        id: proposal.id,
        ...(action === "confirm" && { confirmed: true, autoApprove: startsAutomatically }),
      };
      const schedule = await call("schedule_proposal_action", { action, payload });
      if (action === "edit") editProposed(schedule as Schedule);
    } catch (failure) {
      setProblem(failure);
    }
    await refreshWorkspace(); // also removes what was decided elsewhere
  };
  return (
    <QuestionCard
      title={t(
        "{0} would like to do this regularly: {1}",
        "{0} to chce dělat pravidelně: {1}",
        agent?.name ?? "",
        proposal.name,
      )}
      about={when}
      answers={[
        { label: t("Set it up", "Nastavit"), tone: "agent", onPress: () => answer("confirm") },
        { label: t("Edit", "Upravit"), onPress: () => answer("edit") },
        { label: t("No", "Ne"), onPress: () => answer("dismiss") },
      ]}
    >
      <p>{when}</p>
      {startNotice && <p>{startNotice}</p>}
      <PlainText text={proposal.prompt} />
      {(proposal.watchUrls ?? []).length > 0 && <PlainText text={proposal.watchUrls!.join("\n")} />}
      <Toggle
        label={t("Starts without asking", "Spouští se bez ptaní")}
        checked={startsAutomatically}
        onChange={setStartsAutomatically}
      />
      <Rights agent={agent} startsAutomatically={startsAutomatically} />
      {problem !== undefined && <Problem problem={problem} />}
    </QuestionCard>
  );
}

export function ProposedSchedule({ proposal }: { proposal: ScheduleProposal }) {
  if (proposal.status === "pending") return <ScheduleQuestion proposal={proposal} />;
  if (proposal.status !== "confirmed") return null;
  return (
    <p>
      <a href={linkTo("catalog", "scheduled", proposal.scheduleId ?? "")}>
        {t("{0} is set up", "{0}: nastaveno", proposal.name)}
      </a>
    </p>
  );
}
