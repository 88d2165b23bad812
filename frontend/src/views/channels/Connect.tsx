import { ArrowLeft, MessageCircleQuestion } from "lucide-react";
import { type ReactNode, useEffect, useRef, useState } from "react";
import { type Channel, type ServiceAccount, isServiceAccount } from "../../bridge/channels";
import { useUnsaved } from "../../bridge/drafts";
import type { Agent } from "../../bridge/records";
import { useWorkspace } from "../../bridge/workspace";
import { prepareMessage } from "../../frame/newMessage";
import { Button } from "../../components/Button";
import { Select } from "../../components/Menu";
import { Page } from "../../components/Page";
import { Steps } from "../../components/Steps";
import { projectOption } from "../../components/options";
import { useAttempt } from "../../components/useAttempt";
import { t } from "../../texts";
import { writeStored, readStored } from "../library/navigation";
import { ensureProject, usePromotedProject } from "../library/project";
import { LastStep, ManualStep } from "./SetupSteps";
import { type FoundAccount, findAccounts } from "./findAccounts";
import type { ConnectionMethod } from "./connectionMethods";

/** Returns the current step and a function to change it. The step is remembered across restarts. */
function useStep({ id, steps }: ConnectionMethod, isAgain: boolean): [step: number, go: (step: number) => void] {
  const storageKey = `step:${id}`;
  const [step, setStep] = useState(() =>
    isAgain ? steps.length - 1 : Math.min(Number(readStored(storageKey)) || 0, steps.length - 1),
  );
  return [step, (next) => (writeStored(storageKey, String(next)), setStep(next))];
}

/** Returns the keys of an earlier sign-in as initial values of the form. "saved" stands for a stored secret. */
const savedKeys = (existing?: Channel | ServiceAccount): Record<string, string> =>
  existing && isServiceAccount(existing)
    ? { clientId: existing.clientId, clientSecret: existing.hasClientSecret ? "saved" : "" }
    : Object.fromEntries(
        Object.entries((existing as Channel | undefined)?.credentials ?? {}).filter(([name]) =>
          /^(api|client)/.test(name),
        ),
      );

interface Props {
  method: ConnectionMethod;
  /** The existing channel or account, if the user signs in again. */
  existing?: Channel | ServiceAccount;
  /** The agent that can help with the steps. */
  helper?: Agent;
  back: { label: string; onPress: () => void };
  /** Asks the user whether the accounts are theirs. */
  children: (found: FoundAccount[], onAnswered: () => void) => ReactNode;
}

/** Guides the user through connecting a service. An interrupted connection continues at the same step. */
export function Connect({ method, existing, helper, back, children }: Props) {
  const projects = useWorkspace(({ projects }) => projects);
  const [project, chooseProject] = usePromotedProject();
  const [step, setStep] = useStep(method, existing !== undefined);
  const {
    draft: values,
    change,
    discard,
  } = useUnsaved<Record<string, string>>(`connect/${method.id}`, savedKeys(existing));
  const [found, setFound] = useState<FoundAccount[]>([]);
  const { busy, problem, attempt } = useAttempt();
  const stop = useRef<AbortController>(undefined);
  const lastIndex = method.steps.length - 1;
  // Cancels a pending sign-in when the page closes, since the user couldn't cancel it anymore.
  useEffect(() => () => stop.current?.abort(), []);

  const connect = () =>
    attempt(async () => {
      stop.current = new AbortController();
      const projectId = existing?.projectId || (await ensureProject(project));
      const accounts = await findAccounts({ method, values, projectId, existing, stop: stop.current.signal });
      // The keys are stored by now. For a channel, they also stay in the form, since they are deleted with the channel
      // if the user says no.
      if (accounts.length > 0 && method.kind !== "channel") discard();
      setFound(accounts);
    });
  if (found.length > 0) return children(found, () => setFound([]));

  const ask = () =>
    prepareMessage(
      t(
        "Help me connect {0} to Tavrel, step by step. I am at: {1}",
        "Pomoz mi krok za krokem připojit {0} k Tavrelu. Jsem u kroku: {1}",
        method.name,
        method.steps[step]!.title,
      ),
      helper?.id,
    );
  return (
    <Page
      title={t("Connect {0}", "Připojit {0}", method.name)}
      lead={
        lastIndex > 0 &&
        t(
          "You only do this once. You can stop at any time and pick up where you left off.",
          "Dělá se to jednou. Kdykoli můžete přestat: příště se pokračuje, kde jste skončili.",
        )
      }
      actions={
        <>
          {projects.length > 1 && !existing && (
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
          {helper && lastIndex > 1 && (
            <Button icon={MessageCircleQuestion} onPress={ask}>
              {t("Ask {0}", "Zeptat se: {0}", helper.name)}
            </Button>
          )}
        </>
      }
    >
      <Steps
        steps={method.steps.map((one, index) => ({
          title: one.title,
          state: index === step ? "now" : index < step ? "done" : "ahead",
          onOpen: index === step ? undefined : () => setStep(index),
          content:
            index === lastIndex ? (
              <LastStep
                service={method.id}
                step={one}
                values={values}
                onChange={change}
                busy={busy}
                isWaiting={busy && method.kind !== "key"}
                problem={problem}
                onConnect={connect}
                onCancel={() => stop.current?.abort()}
              />
            ) : (
              <ManualStep key={index} step={one} onNext={() => setStep(index + 1)} />
            ),
        }))}
      />
    </Page>
  );
}
