// A separate file, since the Content-Security-Policy allows no inline worklets.
import listener from "./microphone.worklet.js?url&no-inline";

/** Sample rate that the back end expects. It suits speech recognition best. */
export const samplesPerSecond = 16_000;

/** The `onLost` callbacks of all open microphones. */
const listening = new Set<() => void>();
export const isMicrophoneOpen = () => listening.size > 0;
export const closeMicrophones = () => listening.forEach((end) => end());

/**
 * Passes audio from the microphone to `onSound` in pieces of 50 ms, until the returned function is called. Calls
 * `onLost` if the microphone is unplugged or the window is locked.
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
