import { samplesPerSecond } from "../bridge/microphone";

/** Volume above which sound may be a voice. */
const voiceThreshold = 0.02;
const pauseSeconds = 0.7;
/** Seconds after which words are transcribed even without a pause. Longer parts would take much longer. */
const maxSpeechSeconds = 20;

/** Number of pieces to keep before and after a voice, since words begin and end quietly. */
const paddingPieces = 6;

type Piece = Float32Array<ArrayBuffer>;

const loudness = (piece: Piece) =>
  Math.sqrt(piece.reduce((sum, sample) => sum + sample * sample, 0) / Math.max(piece.length, 1));

const secondsOf = (pieces: readonly Piece[]) => pieces.reduce((sum, piece) => sum + piece.length, 0) / samplesPerSecond;

/** Audio recorded from the start of a dictation to its end. */
export class AudioClip {
  private pieces: Piece[] = [];
  /** Number of pieces taken so far, and how many of those have their final text. */
  private taken = 0;
  private finalized = 0;
  /** Index of the first piece with a voice since then, and of the last one. */
  private firstVoice = -1;
  private lastVoice = -1;

  seconds = 0;

  /** Appends audio and returns its volume. */
  add(piece: Piece): number {
    const level = loudness(piece);
    if (level > voiceThreshold) {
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

  /** Whether the user has spoken since the last part was taken, and pauses now or has spoken for a long time. */
  get hasPause() {
    if (this.lastVoice < this.taken) return false;
    return (
      secondsOf(this.pieces.slice(this.lastVoice + 1)) >= pauseSeconds ||
      secondsOf(this.pieces.slice(this.taken)) >= maxSpeechSeconds
    );
  }

  /** Returns the audio with a voice since the last part was taken, undefined if there was silence. */
  takeDraftAudio(): Blob | undefined {
    const isSilent = this.lastVoice < this.taken;
    const from = Math.max(this.taken, this.firstVoice - paddingPieces);
    this.taken = this.pieces.length;
    return isSilent ? undefined : new Blob(this.pieces.slice(from, this.lastVoice + paddingPieces));
  }

  /** Whether there is enough audio for the final transcription. Larger parts would not be faster. */
  get isFull() {
    return secondsOf(this.pieces.slice(this.finalized, this.taken)) >= 25;
  }

  /** Returns the audio that has no final text yet, and a function that marks it as final. */
  takeFinalAudio(): { sound: Blob; markAsFinal: () => void } {
    const { taken } = this;
    return { sound: new Blob(this.pieces.slice(this.finalized, taken)), markAsFinal: () => (this.finalized = taken) };
  }
}
