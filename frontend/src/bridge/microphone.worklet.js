// Audio worklet that passes the microphone's audio to the page in pieces of 50 ms.
const length = 800;

class Listener extends AudioWorkletProcessor {
  piece = new Float32Array(length);
  filled = 0;

  process([input]) {
    for (const sample of input[0] ?? []) {
      this.piece[this.filled++] = sample;
      if (this.filled < length) continue;
      this.port.postMessage(this.piece, [this.piece.buffer]);
      this.piece = new Float32Array(length);
      this.filled = 0;
    }
    return true;
  }
}

registerProcessor("listener", Listener);
