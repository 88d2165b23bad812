import { navigate } from "../../frame/route";

export const openBoard = (id: string, card?: string) => navigate("projects", "boards", id, ...(card ? [card] : []));
export const openAllBoards = () => navigate("projects", "boards");
/** Opens a board and scrolls to the card that was added last. */
export const openNewest = (id: string) => openBoard(id, "newest");
