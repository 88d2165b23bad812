import type { Place } from "../../bridge/boards";

/** Where a card lies, in pixels from the top left of all cards. */
export interface Spot {
  left: number;
  top: number;
  width: number;
  height: number;
  /** How far below its own place it lies, because texts above it take more room than usual. */
  pushed?: number;
}

export const gap = 14;
const usualWidth = 250;
/** A board with free placement is that many times as high as it is wide. */
const height = 10;

function columnsIn(width: number) {
  const count = Math.max(1, Math.round(width / usualWidth));
  return { count, width: (width - gap * (count - 1)) / count };
}

export const widthOf = (place: Place | undefined, width: number) =>
  place ? (place.w / 100) * width : columnsIn(width).width;

/** So wide is a board in a window of the usual size. */
const usualBoard = 1150;
/** On boards that are nearly as wide, texts take the same part. */
const step = 50;

/** On what board the person saw what covers what. */
export const boardOf = ({ boardWidth = usualBoard }: Place) => boardWidth;

/** What stands there: its height, and the one that it has when the board looks as it does in another width. */
interface Lying {
  height: number;
  heightOn?: (boardWidth: number) => number;
  place?: Place;
}

/** On a narrower board texts take more room: what lay below a card is pushed down, so that it doesn't come to lie on it. */
function push(spots: readonly (Spot | undefined)[], cards: readonly Lying[]) {
  const lying = spots
    .flatMap((spot, index) => {
      const { heightOn, place } = cards[index]!;
      return spot ? { spot, own: spot.top, board: boardOf(place!), heightOn: heightOn ?? (() => spot.height) } : [];
    })
    .sort((left, right) => left.own - right.own);
  for (const { spot, own, board } of lying)
    for (const above of lying) {
      const room = own - above.own - above.heightOn(Math.min(board, above.board));
      const isBeside = spot.left >= above.spot.left + above.spot.width || above.spot.left >= spot.left + spot.width;
      const top = above.spot.top + above.spot.height + Math.min(gap, Math.max(0, room));
      // A line more or less is no wish to have one cover the other.
      if (room < -2 * gap || above.spot === spot || isBeside || top <= spot.top) continue;
      spot.top = top;
      spot.pushed = top - own;
    }
}

/**
 * Cards with a place lie there. The others stand in columns below them, each below the shortest one, so that their order
 * reads from the top left.
 */
export function arrange(cards: readonly Lying[], width: number): Spot[] {
  const placed = cards.map(
    ({ height: own, place }): Spot | undefined =>
      place && {
        left: (place.x / 100) * width,
        top: (place.y / 100) * height * width,
        width: widthOf(place, width),
        height: own,
      },
  );
  push(placed, cards);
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

/** What `arrange` makes that spot of. None that far down: no place is below the end of the board. */
export function placeAt({ left, top, width: own }: Spot, width: number, rot = 0): Place | undefined {
  const y = (top / (height * width)) * 100;
  const w = (own / width) * 100;
  if (y > 100) return undefined;
  const x = Math.min(Math.max(0, (left / width) * 100), 100 - w);
  return { x, y: Math.max(0, y), w, rot, boardWidth: Math.floor(width / step) * step };
}

const middle = ({ left, top, width, height }: Spot) => ({ x: left + width / 2, y: top + height / 2 });

/** The nearest card in the direction of an arrow key; -1 when there is none. */
export function nextTo(spots: readonly Spot[], from: number, key: string): number {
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

/** Before which card something falls at that point, or behind all when none is below it. */
export function indexAt(spots: readonly Spot[], x: number, y: number): number | undefined {
  // The room between the cards belongs to them.
  const isAcross = ({ left, width }: Spot) => x >= left - gap / 2 && x <= left + width + gap / 2;
  const over = spots.findIndex(
    (spot) => isAcross(spot) && y >= spot.top - gap / 2 && y <= spot.top + spot.height + gap / 2,
  );
  if (over >= 0) return over;
  return spots.some((spot) => isAcross(spot) && spot.top > y) ? undefined : spots.length;
}
