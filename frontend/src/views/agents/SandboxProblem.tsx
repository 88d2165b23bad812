import { call } from "../../bridge/call";
import { useAsync } from "../../bridge/useAsync";
import { Code } from "../../components/Code";
import { t, useMinuteTick } from "../../texts";

declare module "../../bridge/commands" {
  interface Results {
    work_program_status: { available: boolean; obstacle?: "missing" | "apparmor" | "namespaces" | "" };
  }
}

// Commands that remove each obstacle, for the systems on which it is known to occur.
const remedies = {
  missing: "sudo apt install bubblewrap",
  apparmor: [
    "sudo apt install apparmor-profiles",
    "sudo cp /usr/share/apparmor/extra-profiles/bwrap-userns-restrict /etc/apparmor.d/",
    "sudo apparmor_parser -r /etc/apparmor.d/bwrap-userns-restrict",
  ].join("\n"),
  namespaces: "sudo sysctl -w kernel.unprivileged_userns_clone=1 user.max_user_namespaces=60000",
};

/**
 * Explains why sandboxed programs can't start on this computer, and how to fix it. Shows nothing if they can. `lead`
 * says what is impossible because of this.
 */
export function SandboxProblem({ lead }: { lead?: string }) {
  useMinuteTick(); // checks again every minute, so that the notice disappears after the fix
  const { value: status } = useAsync(() => call("work_program_status"), [Math.floor(Date.now() / 60_000)]);
  if (!status || status.available) return null;
  return (
    <div role="status">
      <p>
        {lead && `${lead} `}
        {t(
          "This computer can't sandbox programs yet, so none will start. To fix this, run the following in a terminal:",
          "Tento počítač zatím neumí programy izolovat, takže se žádný nespustí. Napravíte to tímto příkazem v terminálu:",
        )}
      </p>
      <Code showAll text={remedies[status.obstacle || "missing"]} />
    </div>
  );
}
