import { call } from "../../bridge/call";
import { useAnswer } from "../../bridge/useAnswer";
import { Code } from "../../parts/Code";
import { t, useMinute } from "../../texts";

declare module "../../bridge/commands" {
  interface Results {
    work_program_status: { available: boolean; obstacle?: "missing" | "apparmor" | "namespaces" | "" };
  }
}

// What a person can do about it, on the systems where it was seen.
const remedies = {
  missing: "sudo apt install bubblewrap",
  apparmor: [
    "sudo apt install apparmor-profiles",
    "sudo cp /usr/share/apparmor/extra-profiles/bwrap-userns-restrict /etc/apparmor.d/",
    "sudo apparmor_parser -r /etc/apparmor.d/bwrap-userns-restrict",
  ].join("\n"),
  namespaces: "sudo sysctl -w kernel.unprivileged_userns_clone=1 user.max_user_namespaces=60000",
};

/** Why no program starts on this computer, and what mends it; nothing where they do. `lead` says what can't be done. */
export function Unconfined({ lead }: { lead?: string }) {
  useMinute(); // it goes once the person has done what it says
  const { value: status } = useAnswer(() => call("work_program_status"), [Math.floor(Date.now() / 60_000)]);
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
      <Code whole text={remedies[status.obstacle || "missing"]} />
    </div>
  );
}
