/*
 * Gives out tokens over HTTP, then takes sound over a WebSocket and answers with transcripts. What
 * the sound says is decided by an `Ear`, made anew for each connection. A session must send
 * StartRecognition, then sound, then EndOfStream; a breach of this order is answered with an error
 * and the end of the connection. The state of a session lives inside `#listen`, while tokens, open
 * sockets and accepted start messages belong to the whole service. `scriptedEar` makes ears that
 * recite a given text.
 */
import { randomUUID } from 'node:crypto';
import type { WebSocket } from 'ws';
import { type Handler, json } from '../harness.ts';

interface Start {
  message: 'StartRecognition';
  audio_format: { type: string; encoding: string; sample_rate: number };
  transcription_config: Record<string, unknown> & { language: string };
}

/**
 * A key outside this list makes the start fail with 'invalid_config', which names the unknown
 * keys.
 */
const configKeys = [
  ...['language', 'language_hints', 'model', 'domain', 'diarization', 'enable_partials', 'max_delay'],
];

/** What one piece of sound, as samples from -1 to 1, adds to the transcript: the speaker and the word, or nothing. */
export type Ear = (
  samples: Float32Array,
  sampleRate: number,
) => { speaker: string; word: string } | undefined;

export interface SpeechOptions {
  /**
   * Without it, any key that isn't empty gets a token.
   */
  key?: string;
  /**
   * Called once per connection, so an ear may keep state between pieces of sound.
   */
  newEar: () => Ear;
  delay?: number;
  models?: string[];
}

/**
 * A speech service: it gives a token for its key, and writes down what it hears over a WebSocket. Words are partial until
 * `delay` more seconds of sound have come.
 */
export class SpeechService {
  /** The start message of each session, oldest first. */
  readonly sessions: Start[] = [];
  readonly #sockets = new Set<WebSocket>();
  readonly #tokens = new Set<string>();
  readonly #key: string | undefined;
  readonly #newEar: () => Ear;
  readonly #delay: number;
  readonly #models: readonly string[];

  constructor({ key, newEar, delay = 0.5, models = ['oak-1', 'enhanced'] }: SpeechOptions) {
    this.#key = key;
    this.#newEar = newEar;
    this.#delay = delay;
    this.#models = models;
  }

  readonly handler: Handler = ({ method, url, headers, body }) => {
    if (method === 'POST' && url.pathname === '/v1/jwts') {
      const key = headers.authorization?.replace(/^Bearer /, '');
      // Written as a negation so that a missing `ttl` is refused too: a comparison with undefined
      // is false.
      if (url.searchParams.get('type') !== 'rt' || !(JSON.parse(body.toString()).ttl > 0))
        return { status: 400 };
      if (!key || (this.#key && key !== this.#key))
        return { ...json({ code: 401, error: 'Permission Denied', detail: 'unknown key' }), status: 401 };
      const token = randomUUID();
      this.#tokens.add(token);
      return { ...json({ key_value: token, apikey_id: null }), status: 201 };
    }
    if (url.pathname !== '/v2' || headers.upgrade !== 'websocket') return undefined;
    if (!this.#tokens.has(url.searchParams.get('jwt') ?? '')) return { status: 401 };
    return { accept: (socket) => this.#listen(socket) };
  };

  /** Drops the connection of every session, as a failing network does. */
  cut(): void {
    // `terminate` skips the closing handshake, so the client sees the connection break without a
    // reason.
    for (const socket of this.#sockets) socket.terminate();
  }

  /** Ends every session, as when the account has no hours left. */
  refuse(type: string, reason: string): void {
    for (const socket of this.#sockets) {
      socket.send(JSON.stringify({ message: 'Error', type, reason }));
      socket.close(1008, type);
    }
  }

  #listen(socket: WebSocket): void {
    this.#sockets.add(socket);
    socket.on('close', () => this.#sockets.delete(socket));
    const send = (message: string, rest: object = {}) => socket.send(JSON.stringify({ message, ...rest }));
    // The message goes out before the close, as nothing can be sent afterwards.
    const fail = (type: string, reason: string) => {
      send('Error', { type, reason });
      socket.close(1003, type);
    };
    let start: Start | undefined;
    const hear = this.#newEar();
    let received = 0;
    // Time is measured by the samples received, not by a clock, so sound sent faster than real
    // time gives the same transcript.
    let seconds = 0;
    // Words that aren't final yet, oldest first. Their ends never decrease, and `settle` relies on
    // this.
    let heard: { speaker: string; word: string; start: number; end: number }[] = [];

    // Needs at least one word, as the start time is that of the first.
    const tell = (message: string, words: typeof heard, end: number) =>
      send(message, {
        format: '2.9',
        metadata: {
          start_time: words[0]!.start,
          end_time: end,
          transcript: words.map(({ word }) => word).join(' '),
        },
        results: words.flatMap(({ speaker, word, start: start_time, end: end_time }) => {
          // Cuts one closing mark off the word: "38,2." gives "38,2" and ".", and the inner comma
          // stays. A mark that stands alone remains a word, because the content needs at least one
          // character.
          const [, content = word, mark] = /^(.+?)([.,?!])?$/.exec(word) ?? [];
          const result = (text: string, rest: object) => ({
            ...{ start_time, end_time, ...rest },
            alternatives: [
              {
                ...{ content: text, confidence: 1, language: start?.transcription_config.language },
                ...(start?.transcription_config.diarization === 'speaker' && { speaker }),
              },
            ],
          });
          return [
            result(content, { type: 'word' }),
            ...(mark
              ? [result(mark, { type: 'punctuation', attaches_to: 'previous', is_eos: mark !== ',' })]
              : []),
          ];
        }),
      });
    /** Final words are those that ended before `until`. */
    const settle = (until: number) => {
      // As the ends never decrease, the final words are the first ones in `heard`, and `slice`
      // removes exactly these. The words that remain are then told again as partial, now without
      // the final ones.
      const final = heard.filter(({ end }) => end <= until);
      heard = heard.slice(final.length);
      if (!final.length) return;
      tell('AddTranscript', final, final.at(-1)!.end);
      tellPartial();
    };
    const tellPartial = () => {
      if (heard.length && start?.transcription_config.enable_partials)
        tell('AddPartialTranscript', heard, seconds);
    };

    socket.on('message', (data: Buffer, isBinary) => {
      if (isBinary) {
        if (!start) return fail('protocol_error', 'sound before the start');
        // A sample takes two bytes, so an odd length would cut one in half.
        if (!data.length || data.length % 2) return fail('data_error', 'half a sample');
        const rate = start.audio_format.sample_rate;
        // Brings 16-bit samples into the range of `Ear`: -32768 becomes -1, and 16384 becomes 0.5.
        const samples = new Float32Array(data.length / 2).map(
          (_, index) => data.readInt16LE(index * 2) / 0x8000,
        );
        // A word gets the time of the whole piece in which it was heard. At 16000 samples a
        // second, the first piece of 8000 bytes spans 0 to 0.25.
        const begin = seconds;
        seconds += samples.length / rate;
        received += 1;
        send('AudioAdded', { seq_no: received });
        const word = hear(samples, rate);
        if (word) {
          heard.push({ ...word, start: begin, end: seconds });
          tellPartial();
        }
        // With a delay of 0.5, a word that ended at 0.25 becomes final once 0.75 seconds have
        // come.
        return settle(seconds - this.#delay);
      }
      const message = JSON.parse(data.toString());
      if (message.message === 'StartRecognition') {
        const { audio_format: format, transcription_config: config } = message as Start;
        const unknown = Object.keys(config ?? {}).filter((key) => !configKeys.includes(key));
        if (start) return fail('protocol_error', 'started twice');
        if (format?.type !== 'raw' || format.encoding !== 'pcm_s16le' || !(format.sample_rate >= 8000))
          return fail('invalid_audio_type', JSON.stringify(format));
        if (!config?.language || unknown.length) return fail('invalid_config', `${unknown}`);
        const { model, language } = config;
        if (!this.#models.includes(String(model))) return fail('invalid_model', `${model}`);
        const isMultilingual = model === 'oak-1';
        // 'multi' and 'oak-1' must come together: 'enhanced' with 'fr' passes, 'oak-1' with 'fr'
        // fails, and so does 'enhanced' with 'multi'. 'auto' fails for every model.
        if (language === 'auto' || isMultilingual !== (language === 'multi'))
          return fail('invalid_language', language);
        if (isMultilingual && 'max_delay' in config) return fail('invalid_config', 'max_delay');
        // Set only after all checks, so `sessions` holds accepted starts only, and sound is
        // refused until then.
        start = message as Start;
        this.sessions.push(start);
        return send('RecognitionStarted', { id: randomUUID(), language_pack_info: { word_delimiter: ' ' } });
      }
      if (message.message !== 'EndOfStream') return fail('invalid_message', `${message.message}`);
      // The client must name the number of the last piece it sent; any difference means that the
      // two sides disagree on what arrived.
      if (message.last_seq_no !== received) return fail('protocol_error', `${received} pieces came`);
      // Makes all remaining words final, however recent, before the end is announced.
      settle(Infinity);
      send('EndOfTranscript');
      socket.close(1000);
    });
  }
}

/** Hears the next word of a script after each `secondsPerWord` of loud sound, whatever is said. */
export function scriptedEar(
  script: readonly { speaker: string; text: string }[],
  secondsPerWord = 0.35,
): () => Ear {
  const words = script.flatMap(({ speaker, text }) => text.split(' ').map((word) => ({ speaker, word })));
  // The words are shared, but each ear has its own position, so every session starts at the first
  // word.
  return () => {
    let next = 0;
    let loudSeconds = 0;
    return (samples, rate) => {
      // The root mean square of the piece: its loudness, whatever the sign of the samples.
      const level = Math.sqrt(samples.reduce((sum, sample) => sum + sample * sample, 0) / samples.length);
      if (level > 0.01) loudSeconds += samples.length / rate;
      if (loudSeconds < secondsPerWord || next >= words.length) return undefined;
      // Time beyond the threshold is dropped, and one piece gives at most one word. With loud
      // pieces of 0.1 seconds and 0.35 per word, each fourth piece brings a word. Quiet pieces
      // neither add to the time nor reset it.
      loudSeconds = 0;
      return words[next++];
    };
  };
}
