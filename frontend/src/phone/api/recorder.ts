import { BackendError } from "../../bridge/call";
import { transcribe } from "./computer";

/** Browsers offer no microphone to pages loaded over plain HTTP. */
export const canRecord = Boolean(navigator.mediaDevices?.getUserMedia) && "MediaRecorder" in window;

const samplesPerSecond = 16_000;

/** Minimum length of a recording in seconds. Shorter ones contain no words. */
const minSeconds = 0.4;

const noModel = "Model pro diktování není stažený. Stáhněte ho na počítači v nápovědě k diktování.";

/** Fails if the computer has no model for speech recognition, so that the user learns it before speaking. */
export const requireSpeechModel = () =>
  transcribe(new Blob(), "s16", "").catch((failure: unknown) => {
    if (failure instanceof BackendError && failure.message === noModel) throw failure;
  });

export interface Recording {
  /** Ends the recording and returns its text, empty if it is too short. */
  end: (language: string) => Promise<string>;
  drop: () => void;
}

/**
 * Returns the differences between neighboring samples, with all low bytes first. Since neighbors are similar, this
 * compresses to half the size.
 */
function deltaEncode(samples: Int16Array): Uint8Array<ArrayBuffer> {
  const bytes = new Uint8Array(samples.length * 2);
  let before = 0;
  samples.forEach((sample, at) => {
    const step = (sample - before) & 0xffff;
    bytes[at] = step & 0xff;
    bytes[samples.length + at] = step >> 8;
    before = sample;
  });
  return bytes;
}

async function pack(samples: Int16Array<ArrayBuffer>): Promise<[sound: Blob, format: string]> {
  if (!("CompressionStream" in window)) return [new Blob([samples]), "s16"];
  const packed = new Blob([deltaEncode(samples)]).stream().pipeThrough(new CompressionStream("deflate"));
  const count = new Uint32Array([samples.length]);
  return [new Blob([count, await new Response(packed).arrayBuffer()]), "s16dz"];
}

async function readSamples(recording: Blob): Promise<Int16Array<ArrayBuffer>> {
  // The decoder converts the sound to the sample rate of its context.
  const context = new OfflineAudioContext(1, 1, samplesPerSecond);
  const decoded = (await context.decodeAudioData(await recording.arrayBuffer())).getChannelData(0);
  return Int16Array.from(decoded, (sample) => Math.max(-1, Math.min(1, sample)) * 0x7fff);
}

/** Records the microphone. Calls `onLevel` with the volume, from 0 to 1, ten times a second. */
export async function startRecording(onLevel: (level: number) => void): Promise<Recording> {
  const stream = await navigator.mediaDevices.getUserMedia({
    audio: { channelCount: 1, echoCancellation: true, noiseSuppression: true, autoGainControl: true },
  });
  const recorder = new MediaRecorder(stream);
  const pieces: Blob[] = [];
  recorder.ondataavailable = ({ data }) => pieces.push(data);
  const ended = new Promise((resolve) => (recorder.onstop = resolve));

  const context = new AudioContext();
  const meter = context.createAnalyser();
  context.createMediaStreamSource(stream).connect(meter);
  const wave = new Float32Array(meter.fftSize);
  const timer = setInterval(() => {
    meter.getFloatTimeDomainData(wave);
    onLevel(Math.min(1, Math.sqrt(wave.reduce((sum, sample) => sum + sample * sample, 0) / wave.length) * 5));
  }, 100);
  recorder.start();

  const drop = () => {
    if (recorder.state === "inactive") return;
    recorder.stop();
    clearInterval(timer);
    for (const track of stream.getTracks()) track.stop();
    void context.close();
  };
  let sound: Promise<[Blob, string]> | undefined;
  const end = async (language: string) => {
    drop();
    await ended;
    const samples = sound ? undefined : await readSamples(new Blob(pieces, { type: recorder.mimeType }));
    if (samples && samples.length < minSeconds * samplesPerSecond) return "";
    // Kept for another try, so that the user doesn't have to repeat anything.
    const [packed, format] = await (sound ??= pack(samples!));
    return transcribe(packed, format, language);
  };
  return { end, drop };
}
