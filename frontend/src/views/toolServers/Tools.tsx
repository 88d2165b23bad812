import { counted, t } from "../../texts";
import type { TestResult } from "./servers";
import css from "./toolServers.module.css";

/** The tools that a server has reported. */
export function Tools({ tested: { tools, server } }: { tested: TestResult }) {
  return (
    <section role="status" className={css.tools}>
      <h3>
        {counted(
          tools.length,
          ["It works and has {0} tool", "It works and has {0} tools"],
          ["Funguje a má {0} nástroj", "Funguje a má {0} nástroje", "Funguje a má {0} nástrojů"],
        )}
      </h3>
      {server?.name && <p>{[server.title ?? server.name, server.version].filter(Boolean).join(" ")}</p>}
      <dl>
        {tools.map(({ name, description }) => (
          <div key={name}>
            <dt>{name}</dt>
            <dd>{description || t("No description.", "Bez popisu.")}</dd>
          </div>
        ))}
      </dl>
    </section>
  );
}
