import { go } from "../../frame/place";

export const openBoard = (id: string, card?: string) => go("projects", "boards", id, ...(card ? [card] : []));
export const openAll = () => go("projects", "boards");
/** Opens a board and scrolls to the card that was added last. */
export const openNewest = (id: string) => openBoard(id, "newest");
