import { MessageCircle } from "lucide-react";
import { useWorkspace } from "../../bridge/workspace";
import { navigate } from "../../frame/route";
import { IconButton } from "../../components/Button";
import { PaneHeader } from "../../components/Pane";
import { formatAgo, t, useMinuteTick } from "../../texts";
import { TeamWork } from "../team/TeamWork";
import { useTeamRun } from "../team/team";
import { RunNotFound } from "./RunNotFound";
import { useRunTitle } from "./useRunTitle";
import css from "./work.module.css";

/** Everything that a team did for one message. */
export function Team({ id }: { id: string }) {
  const run = useTeamRun(id);
  const first = useWorkspace(({ tasks }) => run?.taskIds.map((task) => tasks[task]).find((task) => task !== undefined));
  const about = useRunTitle();
  useMinuteTick();
  if (!run) return <RunNotFound />;
  const members = [run.lead, ...run.workers].map(({ name }) => name).join(", ");
  return (
    <article className={css.run}>
      <PaneHeader
        back={{ label: t("All work", "Všechna práce"), onPress: () => navigate("work", "all") }}
        title={first ? about(first) : t("The team's work", "Práce týmu")}
        detail={[members, formatAgo(run.finishedAt ?? run.createdAt)].join(" · ")}
      >
        {run.originConversation && (
          <IconButton
            icon={MessageCircle}
            label={t("Open the chat", "Otevřít chat")}
            onPress={() => navigate("chat", run.originConversation!)}
          />
        )}
      </PaneHeader>
      <div className={css.scroll}>
        <TeamWork id={id} whole />
      </div>
    </article>
  );
}
