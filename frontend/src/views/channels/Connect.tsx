import { ArrowLeft, MessageCircleQuestion } from "lucide-react";
import { type ReactNode, useEffect, useRef, useState } from "react";
import { type Channel, type ServiceAccount, isAccount } from "../../bridge/channels";
import { useUnsaved } from "../../bridge/drafts";
import type { Agent } from "../../bridge/records";
import { useWorkspace } from "../../bridge/workspace";
import { beginMessage } from "../../frame/newMessage";
import { Button } from "../../parts/Button";
import { Select } from "../../parts/Menu";
import { Page } from "../../parts/Page";
import { Steps } from "../../parts/Steps";
import { projectOption } from "../../parts/options";
import { useAttempt } from "../../parts/useAttempt";
import { t } from "../../texts";
import { remember, remembered } from "../library/places";
import { projectFor, useProject } from "../library/project";
import { LastStep, OneStep } from "./Doing";
import { type Found, findAccounts } from "./finding";
import type { Way } from "./ways";

/** Returns the current step and a function to change it. The step is remembered across restarts. */
function useStep({ id, steps }: Way, isAgain: boolean): [step: number, go: (step: number) => void] {
  const place = `step:${id}`;
  const [step, setStep] = useState(() =>
    isAgain ? steps.length - 1 : Math.min(Number(remembered(place)) || 0, steps.length - 1),
  );
  return [step, (next) => (remember(place, String(next)), setStep(next))];
}

/** Returns the keys of an earlier sign-in as initial values of the form. "saved" stands for a stored secret. */
const keysOf = (before?: Channel | ServiceAccount): Record<string, string> =>
  before && isAccount(before)
    ? { clientId: before.clientId, clientSecret: before.hasClientSecret ? "saved" : "" }
    : Object.fromEntries(
        Object.entries((before as Channel | undefined)?.credentials ?? {}).filter(([name]) =>
          /^(api|client)/.test(name),
        ),
      );

interface Props {
  way: Way;
  /** The existing channel or account, if the user signs in again. */
  before?: Channel | ServiceAccount;
  /** The agent that can help with the steps. */
  helper?: Agent;
  back: { label: string; onPress: () => void };
  /** Asks the user whether the accounts are theirs. */
  children: (found: Found[], onAnswered: () => void) => ReactNode;
}

/** Guides the user through connecting a service. An interrupted connection continues at the same step. */
export function Connect({ way, before, helper, back, children }: Props) {
  const projects = useWorkspace(({ projects }) => projects);
  const [project, chooseProject] = useProject();
  const [step, goTo] = useStep(way, before !== undefined);
  const { draft: values, change, forget } = useUnsaved<Record<string, string>>(`connect/${way.id}`, keysOf(before));
  const [found, setFound] = useState<Found[]>([]);
  const { busy, problem, attempt } = useAttempt();
  const stop = useRef<AbortController>(undefined);
  const last = way.steps.length - 1;
  // Cancels a pending sign-in when the page closes, since the user couldn't cancel it anymore.
  useEffect(() => () => stop.current?.abort(), []);

  const connect = () =>
    attempt(async () => {
      stop.current = new AbortController();
      const projectId = before?.projectId || (await projectFor(project));
      const accounts = await findAccounts({ way, values, projectId, before, stop: stop.current.signal });
      // The keys are stored by now. For a channel, they also stay in the form, since they are deleted with the channel
      // if the user says no.
      if (accounts.length > 0 && way.kind !== "channel") forget();
      setFound(accounts);
    });
  if (found.length > 0) return children(found, () => setFound([]));

  const ask = () =>
    beginMessage(
      t(
        "Help me connect {0} to Tavrel, step by step. I am at: {1}",
        "Pomoz mi krok za krokem připojit {0} k Tavrelu. Jsem u kroku: {1}",
        way.name,
        way.steps[step]!.title,
      ),
      helper?.id,
    );
  return (
    <Page
      title={t("Connect {0}", "Připojit {0}", way.name)}
      lead={
        last > 0 &&
        t(
          "You only do this once. You can stop at any time and pick up where you left off.",
          "Dělá se to jednou. Kdykoli můžete přestat: příště se pokračuje, kde jste skončili.",
        )
      }
      actions={
        <>
          {projects.length > 1 && !before && (
            <Select
              label={t("Project", "Projekt")}
              value={project}
              options={projects.map(projectOption)}
              onChange={chooseProject}
            />
          )}
          <Button icon={ArrowLeft} onPress={back.onPress}>
            {back.label}
          </Button>
          {helper && last > 1 && (
            <Button icon={MessageCircleQuestion} onPress={ask}>
              {t("Ask {0}", "Zeptat se: {0}", helper.name)}
            </Button>
          )}
        </>
      }
    >
      <Steps
        steps={way.steps.map((one, index) => ({
          title: one.title,
          state: index === step ? "now" : index < step ? "done" : "ahead",
          onOpen: index === step ? undefined : () => goTo(index),
          content:
            index === last ? (
              <LastStep
                service={way.id}
                step={one}
                values={values}
                onChange={change}
                busy={busy}
                waits={busy && way.kind !== "key"}
                problem={problem}
                onConnect={connect}
                onCancel={() => stop.current?.abort()}
              />
            ) : (
              <OneStep key={index} step={one} onNext={() => goTo(index + 1)} />
            ),
        }))}
      />
    </Page>
  );
}
