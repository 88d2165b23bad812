import type { Task } from "../bridge/records";
import { t } from "../texts";
import { explain } from "../texts/problems";

/** Describes what the run may do. `byCodex`: Codex itself reviews the actions of its agents and asks nobody. */
export function describePermission(
  {
    executionMode,
    access,
    accessNote,
    isolated,
    workingFolderCanonical,
    mediaPreparation,
  }: Pick<Task, "executionMode" | "access" | "accessNote" | "isolated" | "workingFolderCanonical" | "mediaPreparation">,
  byCodex: boolean,
): string {
  const folder = workingFolderCanonical || t("the project's folder", "složka projektu");
  if (executionMode !== "work" && mediaPreparation)
    return t(
      "Your message, the latest part of this chat and the photos that it looks at are sent. It can add pictures and videos to Promotion › Library; nothing else on this computer changes.",
      "Odešle se vaše zpráva, poslední část tohoto chatu a fotky, které si prohlédne. Do Propagace › Knihovny smí přidávat obrázky a videa, jinak se v tomto počítači nic nezmění.",
    );
  if (executionMode !== "work")
    return t(
      "Your message and the latest part of this chat are sent. Nothing on this computer changes.",
      "Odešle se vaše zpráva a poslední část tohoto chatu. V tomto počítači se nic nezmění.",
    );
  const reviewed = access === "ask" && byCodex;
  const sentences: string[] = [];
  if (access === "full")
    sentences.push(
      t(
        "It can do anything you can do on this computer, starting in {0}. A restore point is created first, without databases, passwords and keys.",
        "Smí v tomto počítači vše, co vy. Pracovní složka: {0}. Nejdřív se vytvoří bod obnovy, bez databází, hesel a klíčů.",
        folder,
      ),
    );
  else if (access === "ask" && !reviewed)
    sentences.push(
      t(
        "It works in {0} and asks you before each step that needs permission. A restore point is created first, without databases, passwords and keys.",
        "Pracovní složka: {0}. Před každým krokem, který vyžaduje svolení, se vás zeptá. Nejdřív se vytvoří bod obnovy, bez databází, hesel a klíčů.",
        folder,
      ),
    );
  else if (reviewed || !isolated)
    sentences.push(
      t(
        "It can create and change files in {0}. A restore point is created first, without databases, passwords and keys.",
        "Smí vytvářet a měnit soubory. Pracovní složka: {0}. Nejdřív se vytvoří bod obnovy, bez databází, hesel a klíčů.",
        folder,
      ),
    );
  if (reviewed)
    sentences.push(
      t("Anything beyond that is decided by Codex itself, not by you.", "O všem dalším rozhoduje sám Codex, ne vy."),
    );
  if (isolated)
    sentences.push(
      t(
        "It works on a copy of {0}. Afterwards you decide what happens to the changes.",
        "Pracuje na kopii složky: {0}. O změnách pak rozhodnete vy.",
        folder,
      ),
    );
  if (isolated && access === "full")
    sentences.push(
      t(
        "It begins in a copy, but can still reach the original.",
        "Začíná v kopii, na původní složku ale pořád dosáhne.",
      ),
    );
  if (mediaPreparation && access !== "full")
    sentences.push(
      t(
        "It can also use what is in Promotion › Library and add to it.",
        "Smí také používat, co je v Propagaci › Knihovně, a přidávat do ní.",
      ),
    );
  if (accessNote) sentences.push(explain(accessNote));
  return sentences.join(" ");
}
