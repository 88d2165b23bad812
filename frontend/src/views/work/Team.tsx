import { MessageCircle } from "lucide-react";
import { useWorkspace } from "../../bridge/workspace";
import { go } from "../../frame/place";
import { IconButton } from "../../parts/Button";
import { PaneHead } from "../../parts/Pane";
import { formatAgo, t, useMinute } from "../../texts";
import { TeamWork } from "../team/TeamWork";
import { useTeamRun } from "../team/team";
import { Gone } from "./Gone";
import { useAbout } from "./useAbout";
import css from "./work.module.css";

/** Everything that a team did for one message. */
export function Team({ id }: { id: string }) {
  const run = useTeamRun(id);
  const first = useWorkspace(({ tasks }) => run?.taskIds.map((task) => tasks[task]).find((task) => task !== undefined));
  const about = useAbout();
  useMinute();
  if (!run) return <Gone />;
  const members = [run.lead, ...run.workers].map(({ name }) => name).join(", ");
  return (
    <article className={css.run}>
      <PaneHead
        back={{ label: t("All work", "Všechna práce"), onPress: () => go("work", "all") }}
        title={first ? about(first) : t("The team's work", "Práce týmu")}
        detail={[members, formatAgo(run.finishedAt ?? run.createdAt)].join(" · ")}
      >
        {run.originConversation && (
          <IconButton
            icon={MessageCircle}
            label={t("Open the chat", "Otevřít chat")}
            onPress={() => go("chat", run.originConversation!)}
          />
        )}
      </PaneHead>
      <div className={css.scroll}>
        <TeamWork id={id} whole />
      </div>
    </article>
  );
}
