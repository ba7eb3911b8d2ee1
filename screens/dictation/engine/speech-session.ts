import { type SpeechModel, speechLanguages } from '#shared/ai/dictation.ts';
import { asObject, parseJson } from '#shared/json.ts';
import type { SpeechResult } from './transcript.ts';

export interface SpeechOptions {
  model: SpeechModel;
  language: string;
  diarization: boolean;
  sampleRate: number;
}

export interface SpeechListener {
  onStart(): void;
  /** Replaces the words that weren't final yet. */
  onPartial(results: readonly SpeechResult[], delimiter: string): void;
  onFinal(results: readonly SpeechResult[], delimiter: string): void;
  /** The session ended before it was asked to. It is called once. */
  onFailure(failure: SpeechFailure): void;
}

export interface SpeechFailure {
  /** Whether the connection was lost, or the service refused to go on. */
  kind: 'connection' | 'speechmatics';
  detail: string | null;
}

/** In pieces of a tenth of a second. More than a minute of speech isn't kept for a service that can't be reached. */
const MAX_KEPT = 600;
/** In seconds. */
const HALF_A_PIECE = 0.05;
/** The pieces that may be on their way without a receipt: five seconds of sound. */
const MAX_AHEAD = 50;
/** How long the service may leave sound without a receipt, and how long it may take for its last words. In ms. */
const RECEIPT_TIMEOUT = 10_000;
const END_TIMEOUT = 10_000;

/**
 * One conversation with the speech service. It keeps the sound for which no final words have come, so that the next
 * session can go on from there if this one is lost.
 */
export class SpeechSession {
  readonly #options: SpeechOptions;
  readonly #listener: SpeechListener;
  /**
   * Sound without final words, oldest first. The first `#sent` pieces are on their way, each with its end in seconds of
   * the sound that was sent, as the service counts.
   */
  #kept: { pcm: ArrayBuffer; end: number }[] = [];
  #sent = 0;
  #seconds = 0;
  #socket: WebSocket | null = null;
  #isStarted = false;
  #isFinished = false;
  #delimiter = ' ';
  /** Counted over the whole session. */
  #seq = 0;
  #received = 0;
  #lastReceipt = 0;
  #ending: PromiseWithResolvers<boolean> | null = null;
  #hasSaidEnd = false;

  constructor(options: SpeechOptions, listener: SpeechListener, kept: readonly ArrayBuffer[] = []) {
    this.#options = options;
    this.#listener = listener;
    for (const pcm of kept) this.send(pcm);
  }

  get keptSound(): ArrayBuffer[] {
    return this.#kept.map(({ pcm }) => pcm);
  }

  open({ url, jwt }: { url: string; jwt: string }): void {
    if (this.#isFinished) return;
    try {
      const socket = new WebSocket(`${url}${url.includes('?') ? '&' : '?'}jwt=${encodeURIComponent(jwt)}`);
      this.#socket = socket;
      socket.onopen = () => this.#say('StartRecognition', startMessage(this.#options));
      socket.onmessage = ({ data }) => typeof data === 'string' && this.#receive(asObject(parseJson(data)));
      socket.onclose = ({ code, reason }) =>
        this.#fail({ kind: 'connection', detail: [code || '', reason].filter(Boolean).join(' ') || null });
    } catch (error) {
      this.#fail({ kind: 'connection', detail: (error as Error).message });
    }
  }

  send(pcm: ArrayBuffer): void {
    if (this.#ending || this.#isFinished) return;
    this.#kept.push({ pcm, end: Infinity });
    this.#drop(this.#kept.length - MAX_KEPT);
    this.#pump();
  }

  /** Resolves with true once the words of all that was said have come, or after a while without them. */
  end(): Promise<boolean> {
    if (this.#isFinished) return Promise.resolve(false);
    if (!this.#ending) {
      this.#ending = Promise.withResolvers();
      setTimeout(() => this.close(), END_TIMEOUT);
      this.#pump();
    }
    return this.#ending.promise;
  }

  /** Sends piece by piece, as the service gives its receipts: after a lost connection there is a lot to send. */
  #pump(): void {
    if (!this.#isStarted || this.#isFinished) return;
    while (this.#sent < this.#kept.length && this.#seq - this.#received < MAX_AHEAD) {
      const piece = this.#kept[this.#sent++]!;
      this.#seconds += piece.pcm.byteLength / 2 / this.#options.sampleRate;
      piece.end = this.#seconds;
      this.#socket?.send(piece.pcm);
      this.#seq += 1;
    }
    if (this.#seq > this.#received && Date.now() - this.#lastReceipt > RECEIPT_TIMEOUT)
      this.#fail({ kind: 'connection', detail: null });
    else if (this.#ending && !this.#hasSaidEnd && this.#sent === this.#kept.length) {
      this.#hasSaidEnd = true;
      this.#say('EndOfStream', { last_seq_no: this.#seq });
    }
  }

  #receive(message: Record<string, unknown>): void {
    const results = (message.results ?? []) as SpeechResult[];
    switch (message.message) {
      case 'RecognitionStarted':
        this.#isStarted = true;
        this.#lastReceipt = Date.now();
        this.#delimiter = String(asObject(message.language_pack_info).word_delimiter ?? ' ');
        this.#listener.onStart();
        break;
      case 'AudioAdded':
        this.#received = Number(message.seq_no);
        this.#lastReceipt = Date.now();
        break;
      case 'AddPartialTranscript':
        this.#listener.onPartial(results, this.#delimiter);
        break;
      case 'AddTranscript':
        this.#forget(Number(asObject(message.metadata).end_time));
        this.#listener.onFinal(results, this.#delimiter);
        break;
      case 'EndOfTranscript':
        this.#ending?.resolve(true);
        this.close();
        break;
      case 'Error':
        this.#fail({
          kind: 'speechmatics',
          detail: [message.type, message.reason].filter(Boolean).join(' — ') || 'Error',
        });
    }
    this.#pump();
  }

  /** Drops the sound up to a moment, in seconds, to the nearest piece. */
  #forget(until: number): void {
    const rest = this.#kept.findIndex(({ end }) => end > until + HALF_A_PIECE);
    this.#drop(rest < 0 ? this.#kept.length : rest);
  }

  #drop(count: number): void {
    if (count <= 0) return;
    this.#kept.splice(0, count);
    this.#sent = Math.max(0, this.#sent - count);
  }

  #say(message: string, rest: object): void {
    this.#socket?.send(JSON.stringify({ message, ...rest }));
  }

  #fail(failure: SpeechFailure): void {
    if (this.#isFinished) return;
    const wasEnding = this.#ending !== null;
    this.close();
    // The last words didn't come. What was understood so far stays.
    if (!wasEnding) this.#listener.onFailure(failure);
  }

  close(): void {
    this.#isFinished = true;
    const socket = this.#socket;
    this.#socket = null;
    if (socket) {
      socket.onopen = socket.onmessage = socket.onclose = null;
      socket.close(1000);
    }
    this.#ending?.resolve(false);
  }
}

const startMessage = ({ model, language, diarization, sampleRate }: SpeechOptions) => ({
  audio_format: { type: 'raw', encoding: 'pcm_s16le', sample_rate: sampleRate },
  transcription_config: {
    ...{ language, model, enable_partials: true, max_delay: 2 },
    ...(diarization && { diarization: 'speaker' }),
    ...(model === 'enhanced' &&
      speechLanguages.some(({ code, isMedical }) => code === language && isMedical) && { domain: 'medical' }),
  },
});
