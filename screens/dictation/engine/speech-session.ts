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
  /** New final words, and all that aren't final yet. */
  onWords(final: readonly SpeechResult[], provisional: readonly SpeechResult[], delimiter: string): void;
  /** The session ended before it was asked to. It is called once. */
  onFailure(failure: SpeechFailure): void;
}

export interface SpeechFailure {
  /** Whether the connection was lost, or the service refused to go on. */
  kind: 'connection' | 'speechmatics';
  detail: string | null;
}

/** A piece of sound for which no final words have come, and the provisional ones that end in it. */
export interface KeptSound {
  pcm: ArrayBuffer;
  words: readonly SpeechResult[];
}

interface HeardWords {
  words: readonly SpeechResult[];
  /** Of their piece, in seconds of the sound that was sent, as the service counts. */
  end: number;
}

const wordsOf = (pieces: readonly Pick<HeardWords, 'words'>[]) => pieces.flatMap(({ words }) => words);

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
  /** Sound without final words, oldest first. The first `#sent` pieces are on their way. */
  #kept: (KeptSound & HeardWords)[] = [];
  /** Words whose sound is no longer kept. Only this session can still make them final. */
  #soundless: HeardWords[] = [];
  #sent = 0;
  #seconds = 0;
  /** The moment up to which provisional words have come. */
  #heard = 0;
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

  constructor(options: SpeechOptions, listener: SpeechListener, kept: readonly KeptSound[] = []) {
    this.#options = options;
    this.#listener = listener;
    for (const { pcm, words } of kept) this.send(pcm, words);
  }

  get keptSound(): readonly KeptSound[] {
    return this.#kept;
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

  /** `words` are what an earlier session understood of it. */
  send(pcm: ArrayBuffer, words: readonly SpeechResult[] = []): void {
    if (this.#ending || this.#isFinished) return;
    this.#kept.push({ pcm, words, end: Infinity });
    if (this.#kept.length > MAX_KEPT) this.#dropOldest();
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
        this.#hear(results, Number(asObject(message.metadata).end_time));
        this.#tell();
        break;
      case 'AddTranscript':
        this.#forget(Number(asObject(message.metadata).end_time));
        this.#tell(results);
        break;
      case 'EndOfTranscript':
        this.#forget(Infinity);
        this.#tell();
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

  #tell(final: readonly SpeechResult[] = []): void {
    this.#listener.onWords(final, wordsOf([...this.#soundless, ...this.#kept]), this.#delimiter);
  }

  /** Puts provisional words to their sound, in place of the earlier ones. Sound not heard again yet keeps its own. */
  #hear(results: readonly SpeechResult[], until: number): void {
    const pieces: HeardWords[] = [...this.#soundless, ...this.#kept.slice(0, this.#sent)];
    this.#heard = Math.max(this.#heard, until);
    for (const piece of pieces) if (piece.end <= this.#heard + HALF_A_PIECE) piece.words = [];
    let index = 0;
    for (const result of results) {
      while (index < pieces.length - 1 && pieces[index]!.end < (result.end_time ?? until) - HALF_A_PIECE)
        index++;
      const piece = pieces[index];
      if (piece) piece.words = [...piece.words, result];
    }
  }

  /** Drops the sound up to a moment, in seconds, to the nearest piece. */
  #forget(until: number): void {
    const isLater = ({ end }: HeardWords) => end > until + HALF_A_PIECE;
    this.#soundless = this.#soundless.filter(isLater);
    const rest = this.#kept.findIndex(isLater);
    const count = rest < 0 ? this.#kept.length : rest;
    this.#kept.splice(0, count);
    this.#sent = Math.max(0, this.#sent - count);
  }

  #dropOldest(): void {
    const { words, end } = this.#kept.shift()!;
    const wasSent = this.#sent > 0;
    if (wasSent) this.#sent -= 1;
    if (!words.length) return;
    if (wasSent) this.#soundless.push({ words, end });
    else this.#tell(words);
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

  /** Nobody will hear again what isn't kept for a next session: its provisional words become final. */
  close(): void {
    if (this.#isFinished) return;
    this.#isFinished = true;
    const last = wordsOf([...this.#soundless.splice(0), ...(this.#ending ? this.#kept.splice(0) : [])]);
    if (last.length) this.#tell(last);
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
    ...{ model, enable_partials: true },
    ...(diarization && { diarization: 'speaker' }),
    // The multilingual model refuses a single language, and a limit to its delay.
    ...(model === 'oak-1'
      ? { language: 'multi', ...(language !== 'auto' && { language_hints: [language] }) }
      : { language, max_delay: 2 }),
    ...(model === 'enhanced' &&
      speechLanguages.some(({ code, isMedical }) => code === language && isMedical) && { domain: 'medical' }),
  },
});
