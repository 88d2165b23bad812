// A file of its own: the page policy lets nothing else run there.
import listener from "./microphone.worklet.js?url&no-inline";

/** As speech is understood best, and as the back end takes it. */
export const samplesPerSecond = 16_000;

/** What ends each microphone that is open. */
const listening = new Set<() => void>();
export const isListening = () => listening.size > 0;
export const stopListening = () => listening.forEach((end) => end());

/**
 * Hands on what the microphone hears, in pieces of a twentieth of a second, until the returned function is called. `onLost`
 * is called when somebody pulls it out meanwhile, or when the window is locked.
 */
export async function openMicrophone(
  onSound: (piece: Float32Array<ArrayBuffer>) => void,
  onLost: () => void,
): Promise<() => void> {
  const stream = await navigator.mediaDevices.getUserMedia({
    audio: { channelCount: 1, echoCancellation: true, noiseSuppression: true, autoGainControl: true },
  });
  const context = new AudioContext({ sampleRate: samplesPerSecond });
  const close = () => {
    listening.delete(onLost);
    for (const track of stream.getTracks()) track.stop();
    void context.close();
  };
  try {
    await context.audioWorklet.addModule(listener);
    const node = new AudioWorkletNode(context, "listener");
    node.port.onmessage = ({ data }) => onSound(data);
    for (const track of stream.getTracks()) track.onended = onLost;
    context.createMediaStreamSource(stream).connect(node).connect(context.destination);
    await context.resume();
    listening.add(onLost);
  } catch (failure) {
    close();
    throw failure;
  }
  return close;
}
