import { MOST_PATIENTS, type SpeechLog, type SpeechModel } from '#shared/ai/dictation.ts';
import { KeptObservable } from '../../data/kept-observable.ts';
import { MicError, type MicProblem, type Microphone, type MicrophoneListener } from './microphone.ts';
import { type KeptSound, type SpeechFailure, SpeechSession } from './speech-session.ts';
import { type Segment, transcriptText, withPartial, withResults } from './transcript.ts';

/** One recording, which may cover several patients. */
export interface Conversation {
  id: string;
  startedAt: number;
  /** The patient in whose record it was started. He leaves `patients` when he starts another one. */
  startedFor: number;
  /** At first `startedFor`, then those who were or became open. */
  patients: readonly number[];
  /** The patients who were taken out. They don't join it again by themselves. */
  takenOut: readonly number[];
  /** "ending" waits for the last words. */
  status: 'connecting' | 'recording' | 'ending' | 'finished' | 'error';
  segments: readonly Segment[];
  /** Words that the service may still change. */
  partial: readonly Segment[];
  recordedMs: number;
  /** The time at which the current run began counting. */
  runningSince: number | null;
  model: SpeechModel;
  language: string;
  /** For "enhanced", if the service refuses "oak-1" while it was to find the language. */
  languageEnhanced: string;
  /** The service has refused "oak-1", so the conversation goes on with "enhanced". */
  isOakRefused: boolean;
  diarization: boolean;
  problem: { kind: 'session' | SpeechFailure['kind']; detail: string | null } | null;
  /** Nothing loud was heard for a while. */
  isSilent: boolean;
}

export interface DictationState {
  /** A patient belongs to one of them at most. */
  conversations: readonly Conversation[];
  /** The conversation that has the microphone, or lost it by a failure. */
  liveId: string | null;
  micProblem: MicProblem | null;
}

export interface DictationServices {
  openMicrophone(listener: MicrophoneListener): Promise<Microphone>;
  /** Asks the back end for access to the speech service, and has the session logged. */
  openSession(log: SpeechLog): Promise<{ url: string; jwt: string }>;
  logSession(
    log: SpeechLog & { ms: number; end: string; error: string | null; transcript: string },
  ): Promise<unknown>;
  /** The last words of a recording didn't come. */
  tellLostWords(): void;
  /** Words a refusal of `openSession`. */
  explain(error: unknown): string;
}

export type DictationChoice = Pick<Conversation, 'model' | 'language' | 'languageEnhanced' | 'diarization'>;

interface Run {
  id: string;
  microphone: Microphone | null;
  session: Session | null;
  lastLoudAt: number;
  wasConnected: boolean;
  /** The time at which the connection was lost, until it is back. */
  lostAt: number | null;
  timer: ReturnType<typeof setInterval>;
}

interface Session {
  speech: SpeechSession;
  log: SpeechLog;
  segments: readonly Segment[];
}

/** The root mean square of the samples from which on somebody is speaking. */
const LOUD = 0.01;
/** In milliseconds, as all that follow. */
const SILENCE = 10_000;
const RETRY_DELAY = 1_000;
/** As long as the sound is kept. */
const RETRY_FOR = 60_000;
const KEEP_FOR = 12 * 3_600_000;
/** The service doesn't know the model, or not with these settings. */
const refusedStart = /^invalid_(model|language|config)\b/;

/** Yesterday's visit must not be filled into today's. */
const isOld = ({ startedAt }: Conversation) => Date.now() - startedAt > KEEP_FOR;

/** The dictation of one person at one doctor: what was said, for whom, and the microphone while it is open. */
export class Dictation extends KeptObservable<DictationState> {
  readonly #services: DictationServices;
  readonly #levelListeners = new Set<(level: number) => void>();
  readonly #endings = new Map<string, Promise<void>>();
  #run: Run | null = null;
  #openPatients: readonly number[] = [];

  constructor(storageKey: string, services: DictationServices) {
    super(storageKey, { conversations: [], liveId: null, micProblem: null });
    this.#services = services;
    const conversations = this.state.conversations.filter((each) => !isOld(each));
    this.update({ conversations, liveId: null, micProblem: null });
    // The window was reloaded. What was understood until then stays.
    for (const { id } of conversations) this.#settle(id);
  }

  conversationOf(patientId: number): Conversation | undefined {
    return this.state.conversations.find((each) => each.patients.includes(patientId) && !isOld(each));
  }

  get live(): Conversation | undefined {
    return this.#find(this.state.liveId);
  }

  get isRecording(): boolean {
    return this.#run !== null;
  }

  /** Starts a recording for a patient, and for the other open patients without one. False if another one is live. */
  start(patientId: number, choice: DictationChoice): boolean {
    if (this.live) return false;
    const others = this.#openPatients.filter((id) => id !== patientId && !this.conversationOf(id));
    const conversation: Conversation = {
      ...{ id: crypto.randomUUID(), startedAt: Date.now(), startedFor: patientId },
      ...{ patients: [patientId, ...others].slice(0, MOST_PATIENTS), takenOut: [] },
      ...{ status: 'connecting', segments: [], partial: [], recordedMs: 0, runningSince: null },
      ...{ ...choice, isOakRefused: false, problem: null, isSilent: false },
    };
    const rest = this.state.conversations.flatMap((earlier) => {
      const patients = earlier.patients.filter((id) => id !== patientId);
      return patients.length && !isOld(earlier) ? { ...earlier, patients } : [];
    });
    this.update({ conversations: [...rest, conversation], liveId: conversation.id });
    void this.#record(conversation.id);
    return true;
  }

  /**
   * Goes on with a recording that has failed or was finished. False if another one is live, or its own last words are
   * still coming.
   */
  resume(id: string): boolean {
    const { liveId } = this.state;
    if (this.#run || (liveId && liveId !== id) || this.#endings.has(id)) return false;
    this.#change(id, { status: 'connecting', problem: null, isSilent: false });
    this.update({ liveId: id });
    void this.#record(id);
    return true;
  }

  /** Resolves once the last words have come. A recording without any word is removed. */
  finish(id: string): Promise<void> {
    const session = this.#run?.id === id ? this.#stop() : null;
    if (this.state.liveId === id) this.update({ liveId: null });
    this.#change(id, { status: 'ending', ...this.#stoppedClock(id), isSilent: false });
    const ending = this.#end(session, 'finished').then(() => {
      this.#endings.delete(id);
      this.#settle(id);
    });
    this.#endings.set(id, ending);
    return ending;
  }

  /** Resolves at once, unless the conversation waits for its last words. */
  async whenUnderstood(id: string): Promise<void> {
    await this.#endings.get(id);
  }

  /** The microphone stays open: the next words go to a new session. */
  setLanguage(id: string, language: string): void {
    this.#change(id, { language });
    const old = this.#run?.id === id ? this.#run.session : null;
    if (!old) return;
    this.#newSession([]);
    const { session } = this.#run!;
    void this.#end(old, 'language').then(() => {
      if (this.#run?.session === session) return this.#connect(session!);
    });
  }

  takeOut(patientId: number): void {
    const conversation = this.conversationOf(patientId);
    if (!conversation || conversation.patients.length < 2) return;
    const patients = conversation.patients.filter((id) => id !== patientId);
    this.#change(conversation.id, {
      patients,
      // Started in the wrong record: what was said is about the one who is left.
      startedFor: patients.length > 1 ? conversation.startedFor : patients[0]!,
      takenOut: [...conversation.takenOut, patientId],
    });
  }

  /** Notes which patients are open. Returns those who have just joined the live conversation. */
  setOpenPatients(ids: readonly number[]): number[] {
    const before = this.#openPatients;
    this.#openPatients = ids;
    const { live } = this;
    if (!live || !this.#run || !live.patients.some((id) => ids.includes(id))) return [];
    const joined = ids
      .filter((id) => !before.includes(id) && !live.takenOut.includes(id) && !this.conversationOf(id))
      .slice(0, MOST_PATIENTS - live.patients.length);
    if (joined.length) this.#change(live.id, { patients: [...live.patients, ...joined] });
    return joined;
  }

  /** The listener gets the microphone's level, and 0 when it closes. Returns an unsubscribe function. */
  readonly onLevel = (listener: (level: number) => void): (() => void) => {
    this.#levelListeners.add(listener);
    return () => void this.#levelListeners.delete(listener);
  };

  async #record(id: string): Promise<void> {
    const run: Run = {
      ...{ id, microphone: null, session: null, lastLoudAt: Date.now(), wasConnected: false, lostAt: null },
      timer: setInterval(() => this.#checkSilence(run), 1000),
    };
    this.#run = run;
    try {
      const microphone = await this.#services.openMicrophone({
        onSound: (pcm, level) => this.#run === run && this.#hear(run, pcm, level),
        onLost: () => this.#run === run && this.#loseMicrophone('missing'),
      });
      if (this.#run !== run) return microphone.close();
      run.microphone = microphone;
      this.update({ micProblem: null });
      this.#newSession([]);
      await this.#connect(run.session!);
    } catch (error) {
      if (this.#run === run) this.#loseMicrophone(error instanceof MicError ? error.problem : 'failed');
    }
  }

  #loseMicrophone(micProblem: MicProblem): void {
    this.update({ micProblem });
    void this.finish(this.#run!.id);
  }

  #hear(run: Run, pcm: ArrayBuffer, level: number): void {
    for (const listener of this.#levelListeners) listener(level);
    if (level >= LOUD) {
      run.lastLoudAt = Date.now();
      if (this.#find(run.id)?.isSilent) this.#change(run.id, { isSilent: false });
    }
    run.session?.speech.send(pcm);
  }

  #checkSilence({ id, lastLoudAt }: Run): void {
    const conversation = this.#find(id);
    if (conversation?.status === 'recording' && !conversation.isSilent && Date.now() - lastLoudAt > SILENCE)
      this.#change(id, { isSilent: true });
  }

  /** From now on, what is heard goes to a new session, which first gets the sound that an earlier one has left. */
  #newSession(kept: readonly KeptSound[]): void {
    const run = this.#run!;
    const { model, language, diarization, patients } = this.#find(run.id)!;
    const startedAt = new Date().toISOString();
    const session: Session = {
      log: { id: crypto.randomUUID(), startedAt, model, language, patients: [...patients] },
      segments: [],
      speech: new SpeechSession(
        { model, language, diarization, sampleRate: run.microphone!.sampleRate },
        {
          onStart: () => {
            Object.assign(run, { wasConnected: true, lostAt: null });
            const runningSince = this.#find(run.id)?.runningSince ?? Date.now();
            if (this.#run === run) this.#change(run.id, { status: 'recording', runningSince });
          },
          onWords: (final, provisional, delimiter) => {
            const { segments = [] } = this.#find(run.id) ?? {};
            session.segments = withResults(session.segments, final, delimiter);
            this.#change(run.id, {
              segments: withResults(segments, final, delimiter),
              partial: withResults([], provisional, delimiter),
            });
          },
          onFailure: (failure) => this.#run?.session === session && this.#fail(session, failure),
        },
        kept,
      ),
    };
    run.session = session;
  }

  async #connect(session: Session): Promise<void> {
    try {
      session.speech.open(await this.#services.openSession(session.log));
    } catch (error) {
      session.speech.close();
      if (this.#run?.session === session)
        this.#fail(session, { kind: 'session', detail: this.#services.explain(error) });
    }
  }

  /** After a lost connection the doctor talks on, and the next session gets all sound that wasn't understood yet. */
  #fail(session: Session, problem: NonNullable<Conversation['problem']>): void {
    const run = this.#run!;
    this.#log(session, 'error', problem.detail ?? problem.kind);
    const { model, language, languageEnhanced } = this.#find(run.id)!;
    if (model === 'oak-1' && refusedStart.test(problem.detail ?? '')) {
      const spoken = language === 'auto' ? languageEnhanced : language;
      this.#change(run.id, { model: 'enhanced', language: spoken, isOakRefused: true });
      this.#newSession(session.speech.keptSound);
      void this.#connect(run.session!);
      return;
    }
    run.lostAt ??= Date.now();
    if (problem.kind !== 'speechmatics' && run.wasConnected && Date.now() - run.lostAt < RETRY_FOR) {
      this.#change(run.id, { status: 'connecting' });
      this.#newSession(session.speech.keptSound);
      const next = run.session!;
      setTimeout(() => this.#connect(next), RETRY_DELAY);
      return;
    }
    this.#stop();
    const { segments, partial } = this.#find(run.id)!;
    const kept = { segments: withPartial(segments, partial), partial: [], isSilent: false };
    this.#change(run.id, { status: 'error', problem, ...kept, ...this.#stoppedClock(run.id) });
  }

  /** Closes the microphone. */
  #stop(): Session | null {
    const { microphone, session, timer } = this.#run!;
    this.#run = null;
    clearInterval(timer);
    microphone?.close();
    for (const listener of this.#levelListeners) listener(0);
    return session;
  }

  async #end(session: Session | null, end: 'finished' | 'language'): Promise<void> {
    if (!session) return;
    const isWhole = await session.speech.end();
    if (!isWhole) this.#services.tellLostWords();
    this.#log(session, end, isWhole ? null : 'connection');
  }

  #log({ log, segments }: Session, end: string, error: string | null): void {
    const ms = Date.now() - Date.parse(log.startedAt);
    this.#services
      .logSession({ ...log, ms, end, error, transcript: transcriptText(segments) })
      // Only the message: a refusal holds the transcript.
      .catch((failure) => console.error('[dictation] session not logged:', failure.message));
  }

  #find(id: string | null): Conversation | undefined {
    return this.state.conversations.find((each) => each.id === id);
  }

  #change(id: string, changes: Partial<Conversation>): void {
    const change = (each: Conversation) => (each.id === id ? { ...each, ...changes } : each);
    this.update({ conversations: this.state.conversations.map(change) });
  }

  #stoppedClock(id: string): Pick<Conversation, 'recordedMs' | 'runningSince'> {
    return { recordedMs: recordedTime(this.#find(id)!), runningSince: null };
  }

  /** Finishes a conversation, or removes it if nothing was said. */
  #settle(id: string): void {
    const { segments, partial } = this.#find(id)!;
    const said = withPartial(segments, partial);
    if (said.length)
      this.#change(id, { status: 'finished', segments: said, partial: [], problem: null, isSilent: false });
    else this.update({ conversations: this.state.conversations.filter((each) => each.id !== id) });
  }
}

/** In milliseconds. */
export const recordedTime = ({ recordedMs, runningSince }: Conversation): number =>
  recordedMs + (runningSince ? Date.now() - runningSince : 0);
