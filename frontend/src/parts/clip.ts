import { samplesPerSecond } from "../bridge/microphone";

/** What is louder may be a voice. */
const voice = 0.02;
const pause = 0.7;
/** Who never takes a breath sees words as well: longer ones would take much longer to understand. */
const longestBreath = 20;

/** Words begin and end more quietly than they are: so many pieces around them belong to them. */
const breath = 6;

type Piece = Float32Array<ArrayBuffer>;

const loudness = (piece: Piece) =>
  Math.sqrt(piece.reduce((sum, sample) => sum + sample * sample, 0) / Math.max(piece.length, 1));

const secondsOf = (pieces: readonly Piece[]) => pieces.reduce((sum, piece) => sum + piece.length, 0) / samplesPerSecond;

/** What somebody says from the press on the microphone to its end. */
export class Clip {
  private pieces: Piece[] = [];
  /** How many of them were taken already, and how many of these are settled. */
  private taken = 0;
  private settled = 0;
  /** Where somebody began to speak after that, and where they were heard last. */
  private firstVoice = -1;
  private lastVoice = -1;

  seconds = 0;

  /** Gives how loud it is. */
  add(piece: Piece): number {
    const level = loudness(piece);
    if (level > voice) {
      if (this.firstVoice < this.taken) this.firstVoice = this.pieces.length;
      this.lastVoice = this.pieces.length;
    }
    this.pieces.push(piece);
    this.seconds += piece.length / samplesPerSecond;
    return level;
  }

  get hasVoice() {
    return this.lastVoice >= 0;
  }

  /** Somebody has spoken since the last part was taken, and takes a breath. */
  get hasPause() {
    if (this.lastVoice < this.taken) return false;
    return (
      secondsOf(this.pieces.slice(this.lastVoice + 1)) >= pause ||
      secondsOf(this.pieces.slice(this.taken)) >= longestBreath
    );
  }

  /** What was said since the last part was taken; nothing when that was silence. */
  takeNext(): Blob | undefined {
    const isSilent = this.lastVoice < this.taken;
    const from = Math.max(this.taken, this.firstVoice - breath);
    this.taken = this.pieces.length;
    return isSilent ? undefined : new Blob(this.pieces.slice(from, this.lastVoice + breath));
  }

  /** There is enough to hear it properly: more at once takes no less time. */
  get isFull() {
    return secondsOf(this.pieces.slice(this.settled, this.taken)) >= 25;
  }

  /** What was taken and isn't settled, and what settles it. */
  takeUnsettled(): { sound: Blob; settle: () => void } {
    const { taken } = this;
    return { sound: new Blob(this.pieces.slice(this.settled, taken)), settle: () => (this.settled = taken) };
  }
}
