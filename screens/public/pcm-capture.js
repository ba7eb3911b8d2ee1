/** Passes on the microphone's sound, a tenth of a second at a time, as signed 16-bit samples with their level. */
class PcmCapture extends AudioWorkletProcessor {
  #pcm = new Int16Array(sampleRate / 10);
  #filled = 0;
  #squares = 0;

  process([[samples] = []]) {
    for (const sample of samples ?? []) {
      this.#pcm[this.#filled++] = Math.max(-1, Math.min(1, sample)) * 0x7fff;
      this.#squares += sample * sample;
      if (this.#filled === this.#pcm.length) this.#pass();
    }
    return true;
  }

  #pass() {
    const { buffer, length } = this.#pcm;
    this.port.postMessage({ pcm: buffer, level: Math.sqrt(this.#squares / length) }, [buffer]);
    this.#pcm = new Int16Array(length);
    this.#filled = 0;
    this.#squares = 0;
  }
}

registerProcessor('zuv-pcm-capture', PcmCapture);
