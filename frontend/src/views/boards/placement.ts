import type { CardPosition } from "../../bridge/boards";

/** Position and size of a card in pixels, relative to the top left of the list. */
export interface Spot {
  left: number;
  top: number;
  width: number;
  height: number;
  /** Distance by which the card is moved down because texts above it need more room on this board. */
  pushed?: number;
}

export const gap = 14;
const defaultCardWidth = 250;
/** Height of a board with free placement, as a multiple of its width. */
const heightRatio = 10;

function columnsIn(width: number) {
  const count = Math.max(1, Math.round(width / defaultCardWidth));
  return { count, width: (width - gap * (count - 1)) / count };
}

export const widthOf = (position: CardPosition | undefined, width: number) =>
  position ? (position.w / 100) * width : columnsIn(width).width;

/** Board width in a window of the usual size, in pixels. Assumed for places saved without one. */
const defaultBoardWidth = 1150;
/** Board widths are rounded down to a multiple of this, since texts need the same room on boards of similar width. */
const widthStep = 50;

/** Returns the width of the board on which the user has placed the card. */
export const originalBoardWidth = ({ boardWidth = defaultBoardWidth }: CardPosition) => boardWidth;

/** A card to arrange, with its height here and on boards of other widths. */
interface CardToArrange {
  height: number;
  heightOn?: (boardWidth: number) => number;
  position?: CardPosition;
}

/**
 * Moves cards down where texts above them need more room than on the board on which the user placed them, so that they
 * don't start to overlap.
 */
function resolveOverlaps(spots: readonly (Spot | undefined)[], cards: readonly CardToArrange[]) {
  const placedCards = spots
    .flatMap((spot, index) => {
      const { heightOn, position } = cards[index]!;
      return spot
        ? { spot, own: spot.top, board: originalBoardWidth(position!), heightOn: heightOn ?? (() => spot.height) }
        : [];
    })
    .sort((left, right) => left.own - right.own);
  for (const { spot, own, board } of placedCards)
    for (const above of placedCards) {
      const room = own - above.own - above.heightOn(Math.min(board, above.board));
      const isBeside = spot.left >= above.spot.left + above.spot.width || above.spot.left >= spot.left + spot.width;
      const top = above.spot.top + above.spot.height + Math.min(gap, Math.max(0, room));
      // An overlap of about a line is not intended by the user.
      if (room < -2 * gap || above.spot === spot || isBeside || top <= spot.top) continue;
      spot.top = top;
      spot.pushed = top - own;
    }
}

/**
 * Arranges the cards. Those with a place stay there. The others follow below in columns, each in the shortest one, so
 * that they read from the top left.
 */
export function arrange(cards: readonly CardToArrange[], width: number): Spot[] {
  const placed = cards.map(
    ({ height: own, position }): Spot | undefined =>
      position && {
        left: (position.x / 100) * width,
        top: (position.y / 100) * heightRatio * width,
        width: widthOf(position, width),
        height: own,
      },
  );
  resolveOverlaps(placed, cards);
  const lowest = Math.max(0, ...placed.map((spot) => (spot ? spot.top + spot.height + gap : 0)));
  const columns = columnsIn(width);
  const bottoms = new Array<number>(columns.count).fill(lowest);
  return cards.map((card, index) => {
    if (placed[index]) return placed[index];
    const top = Math.min(...bottoms);
    const column = bottoms.indexOf(top);
    bottoms[column] = top + card.height + gap;
    return { left: column * (columns.width + gap), top, width: columns.width, height: card.height };
  });
}

/** Converts a position back to a place for arrange(). Returns undefined below the end of the board. */
export function toPosition({ left, top, width: own }: Spot, width: number, rot = 0): CardPosition | undefined {
  const y = (top / (heightRatio * width)) * 100;
  const w = (own / width) * 100;
  if (y > 100) return undefined;
  const x = Math.min(Math.max(0, (left / width) * 100), 100 - w);
  return { x, y: Math.max(0, y), w, rot, boardWidth: Math.floor(width / widthStep) * widthStep };
}

const middle = ({ left, top, width, height }: Spot) => ({ x: left + width / 2, y: top + height / 2 });

/** Returns the index of the nearest card in the direction of an arrow key, -1 if there is none. */
export function findNeighbor(spots: readonly Spot[], from: number, key: string): number {
  const at = middle(spots[from]!);
  let nearest = -1;
  let least = Infinity;
  spots.forEach((spot, index) => {
    const to = middle(spot);
    const [dx, dy] = [to.x - at.x, to.y - at.y];
    const isUpright = key === "ArrowUp" || key === "ArrowDown";
    const isBack = key === "ArrowUp" || key === "ArrowLeft";
    const along = (isUpright ? dy : dx) * (isBack ? -1 : 1);
    const across = isUpright ? dx : dy;
    const distance = along + 2 * Math.abs(across);
    if (index === from || along <= 1 || distance >= least) return;
    nearest = index;
    least = distance;
  });
  return nearest;
}

/**
 * Returns the index that a card gets when it is dropped at this point: that of the card there, or `spots.length` below
 * all cards. Undefined if the point is on no card but above one.
 */
export function dropIndexAt(spots: readonly Spot[], x: number, y: number): number | undefined {
  // Half of the gap around a card belongs to it.
  const isAcross = ({ left, width }: Spot) => x >= left - gap / 2 && x <= left + width + gap / 2;
  const over = spots.findIndex(
    (spot) => isAcross(spot) && y >= spot.top - gap / 2 && y <= spot.top + spot.height + gap / 2,
  );
  if (over >= 0) return over;
  return spots.some((spot) => isAcross(spot) && spot.top > y) ? undefined : spots.length;
}
