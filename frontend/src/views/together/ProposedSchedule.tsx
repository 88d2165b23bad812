import { useState } from "react";
import { call } from "../../bridge/call";
import type { Setting } from "../../bridge/records";
import { refreshWorkspace, useWorkspace } from "../../bridge/workspace";
import { address } from "../../frame/place";
import { Asking } from "../../parts/Asking";
import { Toggle } from "../../parts/Choice";
import { Problem } from "../../parts/Page";
import { PlainText } from "../../parts/PlainText";
import { formatMoment, t, useMinute } from "../../texts";
import { Rights } from "../schedules/Rights";
import { type Schedule, atOnceInWords, editProposed, whenInWords } from "../schedules/schedules";

export interface ScheduleProposal extends Setting, Omit<Schedule, "id"> {
  status: "pending" | "edited" | "confirmed" | "cancelled";
  scheduleId?: string;
}

/** Asks whether an agent may start by itself at set times, and shows what it may do then. */
function ScheduleQuestion({ proposal }: { proposal: ScheduleProposal }) {
  const [alone, setAlone] = useState(true);
  const [problem, setProblem] = useState<unknown>();
  useMinute(); // the question can stay open all day
  const agent = useWorkspace(({ agents }) => agents.find(({ id }) => id === proposal.agentId));
  const when = [
    whenInWords(proposal as unknown as Schedule),
    proposal.endAt && t("Until {0}", "Do {0}", formatMoment(proposal.endAt)),
  ]
    .filter(Boolean)
    .join(" · ");
  const atOnce = atOnceInWords({ ...proposal, enabled: true });
  const answer = async (action: "confirm" | "edit" | "dismiss") => {
    try {
      const payload = { id: proposal.id, ...(action === "confirm" && { confirmed: true, autoApprove: alone }) };
      const schedule = await call("schedule_proposal_action", { action, payload });
      if (action === "edit") editProposed(schedule as Schedule);
    } catch (failure) {
      setProblem(failure);
    }
    await refreshWorkspace(); // also removes what was decided elsewhere
  };
  return (
    <Asking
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
      {atOnce && <p>{atOnce}</p>}
      <PlainText text={proposal.prompt} />
      {(proposal.watchUrls ?? []).length > 0 && <PlainText text={proposal.watchUrls!.join("\n")} />}
      <Toggle label={t("Starts without asking", "Spouští se bez ptaní")} checked={alone} onChange={setAlone} />
      <Rights agent={agent} startsAlone={alone} />
      {problem !== undefined && <Problem problem={problem} />}
    </Asking>
  );
}

export function ProposedSchedule({ proposal }: { proposal: ScheduleProposal }) {
  if (proposal.status === "pending") return <ScheduleQuestion proposal={proposal} />;
  if (proposal.status !== "confirmed") return null;
  return (
    <p>
      <a href={address("catalog", "scheduled", proposal.scheduleId ?? "")}>
        {t("{0} is set up", "{0}: nastaveno", proposal.name)}
      </a>
    </p>
  );
}
