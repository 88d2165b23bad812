import { MessageCircle } from "lucide-react";
import { useRef, useState } from "react";
import { useSettled } from "../parts/Asking";
import { Button, IconButton } from "../parts/Button";
import { Empty } from "../parts/Empty";
import { FileChip } from "../parts/FileChip";
import { Problem } from "../parts/Page";
import { showInLine, showUnseen } from "../parts/unseen";
import { formatDate, t } from "../texts";
import { whereOf } from "./Asking";
import { Head } from "./Head";
import { Face, Photo } from "./Pictures";
import css from "./phone.module.css";
import { goBack, open } from "./place";
import { type WaitingPost, agentOf, decidePost, useHome } from "./talk/home";

const whenOf = (at: number) =>
  formatDate(new Date(at * 1000), {
    weekday: "long",
    day: "numeric",
    month: "long",
    hour: "numeric",
    minute: "2-digit",
  });

function Decision({ post }: { post: WaitingPost }) {
  const [problem, setProblem] = useState<unknown>();
  const footer = useRef<HTMLDivElement>(null);
  const settled = useSettled(footer);
  const decide = async (approve: boolean) => {
    setProblem(undefined);
    try {
      await decidePost(post, approve);
      goBack();
    } catch (failure) {
      setProblem(failure);
    }
  };
  return (
    <>
      {(problem ?? post.error) && <Problem problem={problem ?? post.error} />}
      <div ref={footer} className={css.decision} {...settled}>
        <Button tone="agent" size="large" onPress={() => decide(true)}>
          {t("Approve", "Schválit")}
        </Button>
        <Button size="large" onPress={() => decide(false)}>
          {t("No", "Ne")}
        </Button>
      </div>
    </>
  );
}

/** A post as it goes out: what is approved here is what stands here. */
export function PostPage({ id }: { id: string }) {
  const home = useHome(({ home }) => home);
  const post = home?.posts.find((post) => post.id === id);
  if (!post)
    return (
      <>
        <Head title={t("Post", "Příspěvek")} />
        {home && <Empty title={t("This post no longer waits", "Tenhle příspěvek už nečeká")} />}
      </>
    );
  const agent = agentOf(home, post.agentId);
  const { network, account } = whereOf(home, post);
  const { text, title, subject, to, at, media, shown } = post.approval;
  const facts = [
    [t("Channel", "Kanál"), [...new Set([network, account])].filter(Boolean).join(", ")],
    [t("Recipient", "Příjemce"), to],
    [t("When", "Kdy"), at && whenOf(at)],
  ].filter(([, fact]) => fact);
  return (
    <>
      <Head
        picture={agent && <Face agent={agent} size={34} />}
        title={agent?.name ?? t("Post", "Příspěvek")}
        detail={t("A post for {0}", "Příspěvek: {0}", network)}
      >
        {agent && (
          <IconButton
            icon={MessageCircle}
            label={t("Write to {0}", "Zpráva pro: {0}", agent.name)}
            onPress={() => open({ kind: "chat", agent: agent.id })}
          />
        )}
      </Head>
      <div className={css.scroll}>
        <article className={css.post}>
          {media.map(({ name, image }, index) =>
            image ? <Photo key={index} path={image} /> : <FileChip key={index} path={name} />,
          )}
          {(title || subject) && <h2>{showInLine(title || subject || "")}</h2>}
          <div>{showUnseen(text ?? "")}</div>
          <dl>
            {facts.map(([name, fact]) => (
              <div key={name}>
                <dt>{name}</dt>
                <dd>{showInLine(String(fact))}</dd>
              </div>
            ))}
          </dl>
        </article>
      </div>
      <Decision key={shown} post={post} />
    </>
  );
}
