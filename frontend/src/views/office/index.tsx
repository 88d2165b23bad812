import { Plus } from "lucide-react";
import { useEffect, useRef, useState, useSyncExternalStore } from "react";
import { call } from "../../bridge/call";
import type { Agent, Task } from "../../bridge/records";
import { chatOf, isShown } from "../../bridge/runs";
import { useAsync } from "../../bridge/useAsync";
import { useWaitingRuns } from "../../bridge/waiting";
import { useWorkspace } from "../../bridge/workspace";
import { linkTo, navigate } from "../../frame/route";
import { Button } from "../../components/Button";
import { EmptyState } from "../../components/EmptyState";
import { t } from "../../texts";
import { useRunTitle } from "../work/useRunTitle";
import css from "./office.module.css";
import { Room, type Seat, type Spot } from "./room";

declare module "../../bridge/commands" {
  interface Results {
    has_graphics_card: boolean;
  }
}

/** Returns the current theme, since the room has to be drawn again in other colors. */
const useTheme = () =>
  useSyncExternalStore(
    (changed) => {
      const watcher = new MutationObserver(changed);
      watcher.observe(document.documentElement, { attributeFilter: ["data-theme"] });
      return () => watcher.disconnect();
    },
    () => document.documentElement.dataset.theme,
  );

interface SeatedAgent extends Seat {
  agent: Agent;
  task: Task | undefined;
}

/** Returns all agents with their state and run. A run that waits for the user takes precedence. */
function useSeatedAgents(): SeatedAgent[] {
  const agents = useWorkspace(({ agents }) => agents);
  const tasks = useWorkspace(({ tasks }) => Object.values(tasks).filter(isShown));
  const waiting = useWaitingRuns();
  return agents.map((agent) => {
    const own = tasks.filter(({ agentId }) => agentId === agent.id);
    const asking = own.find(({ id }) => waiting.includes(id));
    const running = own.find(({ status }) => status === "running");
    const state = asking ? "waiting" : running ? "working" : "free";
    return { id: agent.id, face: agent.avatar, state, agent, task: asking ?? running };
  });
}

interface NameProps {
  seatedAgent: SeatedAgent;
  about: ReturnType<typeof useRunTitle>;
  spot: Spot;
}

function NameTag({ seatedAgent: { agent, state, task }, about, spot }: NameProps) {
  const url = task ? linkTo("chat", chatOf(task)) : linkTo("chat", "new", agent.id);
  return (
    <li style={{ left: spot.left, top: spot.top, width: spot.width }}>
      <a href={url} data-state={state}>
        <strong>{agent.name}</strong>
        {task && <small>{state === "waiting" ? t("Waiting for you", "Čeká na vás") : about(task)}</small>}
      </a>
    </li>
  );
}

/** The agents at their desks, with links to what they are working on. */
function Desks({ seatedAgents, hasGraphicsCard }: { seatedAgents: SeatedAgent[]; hasGraphicsCard: boolean }) {
  const page = useRef<HTMLDivElement>(null);
  const canvas = useRef<HTMLCanvasElement>(null);
  const room = useRef<Room>(undefined);
  const [size, setSize] = useState({ width: 0, height: 0 });
  const [layout, setLayout] = useState<{ height: number; spots: Spot[] }>({ height: 0, spots: [] });
  const [isFlat, setFlat] = useState(false);
  const theme = useTheme();
  const about = useRunTitle();

  useEffect(() => {
    try {
      room.current = new Room(canvas.current!, hasGraphicsCard);
    } catch {
      return setFlat(true);
    }
    const watcher = new ResizeObserver(([change]) => {
      const { width, height } = change!.contentRect;
      setSize({ width: Math.floor(width), height: Math.floor(height) });
    });
    watcher.observe(page.current!);
    return () => {
      watcher.disconnect();
      room.current?.close();
    };
  }, [hasGraphicsCard]);

  const seats = JSON.stringify(seatedAgents.map(({ id, face, state }) => ({ id, face, state })));
  useEffect(() => {
    if (size.width > 0) void room.current?.show(JSON.parse(seats), size.width, size.height).then(setLayout);
  }, [seats, size.width, size.height, theme]);

  if (isFlat) {
    return (
      <EmptyState
        title={t("The office can't be shown here", "Kancelář tu nejde zobrazit")}
        action={<Button onPress={() => navigate("agents")}>{t("Show the list", "Zobrazit seznam")}</Button>}
      >
        {t("This computer can't draw 3D pictures.", "Tento počítač neumí zobrazit 3D.")}
      </EmptyState>
    );
  }
  return (
    <div ref={page} className={css.office}>
      <h1 className="only-spoken">{t("Office", "Kancelář")}</h1>
      <div style={{ height: layout.height }}>
        <canvas ref={canvas} style={{ width: size.width, height: layout.height }} aria-hidden="true" />
        <ul role="list" aria-label={t("Office", "Kancelář")}>
          {seatedAgents.map((seatedAgent, index) => (
            <NameTag
              key={seatedAgent.id}
              seatedAgent={seatedAgent}
              about={about}
              spot={layout.spots[index] ?? { left: 0, top: 0, width: 0 }}
            />
          ))}
        </ul>
      </div>
    </div>
  );
}

export default function Office() {
  const seatedAgents = useSeatedAgents();
  const card = useAsync(() => call("has_graphics_card"), []);
  if (seatedAgents.length === 0) {
    return (
      <EmptyState
        title={t("The office is still empty", "V kanceláři zatím nikdo není")}
        action={
          <Button icon={Plus} tone="main" onPress={() => navigate("agents", "gallery")}>
            {t("Hire somebody", "Najmout někoho")}
          </Button>
        }
      >
        {t(
          "Each agent gets a desk here, and you see who works on what.",
          "Každý agent tu dostane stůl a vy vidíte, kdo na čem pracuje.",
        )}
      </EmptyState>
    );
  }
  return card.value === undefined && card.problem === undefined ? null : (
    <Desks seatedAgents={seatedAgents} hasGraphicsCard={card.value ?? false} />
  );
}
