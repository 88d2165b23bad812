import { Refusal } from "../../bridge/call";
import { transcribe } from "./computer";

/** What comes over plain http has no microphone. */
export const canHear = Boolean(navigator.mediaDevices?.getUserMedia) && "MediaRecorder" in window;

const samplesPerSecond = 16_000;

/** Nobody says anything in less, in seconds. */
const shortest = 0.4;

const noModel = "Model pro diktování není stažený. Stáhněte ho na počítači v nápovědě k diktování.";

/** Fails when the computer can't write down speech at all, which is good to know before one has said everything. */
export const askForWriter = () =>
  transcribe(new Blob(), "s16", "").catch((failure: unknown) => {
    if (failure instanceof Refusal && failure.message === noModel) throw failure;
  });

export interface Listening {
  /** The words that were said; none when hardly anything was. */
  end: (language: string) => Promise<string>;
  drop: () => void;
}

/** Neighbouring samples are alike: their differences, with all low bytes first, pack into half. */
function differences(samples: Int16Array): Uint8Array<ArrayBuffer> {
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

async function pack(samples: Int16Array<ArrayBuffer>): Promise<[sound: Blob, form: string]> {
  if (!("CompressionStream" in window)) return [new Blob([samples]), "s16"];
  const packed = new Blob([differences(samples)]).stream().pipeThrough(new CompressionStream("deflate"));
  const count = new Uint32Array([samples.length]);
  return [new Blob([count, await new Response(packed).arrayBuffer()]), "s16dz"];
}

async function readSamples(recording: Blob): Promise<Int16Array<ArrayBuffer>> {
  // The decoder brings the sound to the rate of its context.
  const context = new OfflineAudioContext(1, 1, samplesPerSecond);
  const heard = (await context.decodeAudioData(await recording.arrayBuffer())).getChannelData(0);
  return Int16Array.from(heard, (sample) => Math.max(-1, Math.min(1, sample)) * 0x7fff);
}

/** Hears the microphone. `onLevel` gets how loud it is, from 0 to 1, ten times a second. */
export async function listen(onLevel: (level: number) => void): Promise<Listening> {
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
    if (samples && samples.length < shortest * samplesPerSecond) return "";
    // Kept, so that another try needs nobody to say it again.
    const [packed, form] = await (sound ??= pack(samples!));
    return transcribe(packed, form, language);
  };
  return { end, drop };
}
