import type { SharingPage } from '#desktop/desktop.ts';
import { desktop } from '../core/processes/desktop.ts';
import { SerialQueue } from '../core/processes/queue.ts';
import { ElevatedInputChannel } from './elevated-input.ts';
import type { RemoteInputEvent } from './input-event.ts';
import { InputGate } from './input-gate.ts';
import type { ConsentMode } from './settings.ts';
import { SharedClipboard } from './shared-clipboard.ts';

/** Passes a message to the operator through the relay. */
type Send = (message: { t: string; payload?: unknown; startError?: string }) => void;

/** How long its page may take to close by itself, after everything else has ended. */
const PAGE_PATIENCE = 1_000;

/** Each session has a browser, and an operator may call again and again. */
const opening = new SerialQueue();

/**
 * An operator's request, and the session that follows if the user accepts it. Its page asks her, shares the screen and
 * shows the strip. Without the page there is no session.
 */
export class SupportSession {
  readonly id: string;
  readonly operatorLabel: string;
  readonly consentMode: ConsentMode;
  isAccepted = false;
  /** Nobody waits for an answer any more. */
  isCancelled = false;
  /** The page connects with the operator, or has done so. */
  isStarted = false;
  readonly #send: Send;
  readonly #ended: () => void;
  #isOver = false;
  #page: SharingPage | undefined;
  #answer: ((isAllowed: boolean) => void) | undefined;
  #clipboard: SharedClipboard | undefined;
  #elevation: ElevatedInputChannel | undefined;
  readonly #gate = new InputGate(desktop().input, () =>
    this.#elevation?.granted ? this.#elevation : desktop().input,
  );
  #iceServers: unknown[] = [];
  #offer: unknown;
  /** Network addresses of the operator that have come before his offer. */
  #candidates: unknown[] = [];

  constructor(
    request: { id: string; operatorLabel: string; consentMode: ConsentMode },
    { send, ended }: { send: Send; ended: () => void },
  ) {
    this.id = request.id;
    this.operatorLabel = request.operatorLabel;
    this.consentMode = request.consentMode;
    this.#send = send;
    this.#ended = ended;
  }

  get pageKey(): string | undefined {
    return this.#isOver ? undefined : this.#page?.key;
  }

  /** Opens the page, which asks the user unless she accepts every request. Closing it is a refusal. */
  async ask(): Promise<boolean> {
    const answer = new Promise<boolean>((resolve) => {
      this.#answer = resolve;
    });
    await opening
      .run('browser', () => this.#openPage())
      .catch((error) => {
        // She may have closed it already.
        if (!this.#isOver) throw error;
      });
    return answer;
  }

  answer(isAllowed: boolean): void {
    this.#answer?.(isAllowed && !this.#isOver);
  }

  /** Nothing of the operator's reaches this computer before. */
  async accept(): Promise<void> {
    const { input } = desktop();
    this.#clipboard = new SharedClipboard(input, (text) => this.#tell('support-clipboard', text));
    await this.#clipboard.leaveOutPresent();
    if (this.#isOver) return;
    if (process.platform === 'win32') {
      this.#elevation = new ElevatedInputChannel(this.consentMode, (status) =>
        this.#tell('support-elevation', status),
      );
      if (this.consentMode === 'ask') void this.#elevation.request();
    }
    this.isAccepted = true;
    this.#send({ t: 'connection-accept' });
    this.#start();
  }

  setIceServers(servers: unknown[]): void {
    this.#iceServers = servers;
  }

  receiveOffer(offer: unknown): void {
    this.#offer = offer;
    this.isStarted = false;
    this.#start();
  }

  receiveCandidate(candidate: unknown): void {
    if (this.isStarted) this.#tell('support-candidate', candidate);
    else this.#candidates.push(candidate);
  }

  /** The page's own share of the connection. */
  sendSignal(signal: { t: 'answer' | 'ice'; payload: unknown }): void {
    if (this.isAccepted && !this.#isOver) this.#send(signal);
  }

  fail(startError: string): void {
    if (this.#isOver) return;
    console.error('[remote-session] could not start the session:', startError);
    this.#send({ t: 'ice', payload: null, startError });
    this.#send({ t: 'connection-reject' });
    void this.end();
  }

  receiveInput(events: readonly RemoteInputEvent[]): void {
    if (this.isAccepted) this.#gate.receive(events);
  }

  /** While another operator's request is open, this one must not answer it. */
  async pauseInput(isPaused: boolean): Promise<void> {
    await this.#gate.pause(isPaused);
  }

  inputReady(): void {
    this.#elevation?.onInputReady();
  }

  setElevationLanguage(locale: string): void {
    this.#elevation?.setLanguage(locale);
  }

  requestElevation(): void {
    if (this.consentMode === 'full') void this.#elevation?.request();
  }

  shareClipboard(): void {
    if (!this.#isOver) this.#clipboard?.follow();
  }

  async writeClipboard(text: string): Promise<void> {
    if (this.isAccepted && !this.#isOver) await this.#clipboard?.write(text);
  }

  async cancel(): Promise<void> {
    this.isCancelled = true;
    await this.end();
  }

  /** Ends input first, then the picture, whatever the page and the relay still do. Resolves once both are gone. */
  async end(): Promise<void> {
    if (this.#isOver) return;
    this.#isOver = true;
    const inputEnds = this.#gate.close();
    this.#clipboard?.stop();
    this.#elevation?.close();
    this.#answer?.(false);
    this.#ended();
    await Promise.all([inputEnds, this.#closePage()]);
  }

  async #openPage(): Promise<void> {
    if (this.#isOver) return;
    const opening = (page: SharingPage) => {
      this.#page = page;
      page.onClosed(() => {
        this.#page = undefined;
        void this.end();
      });
      if (this.#isOver) void page.close();
    };
    await desktop().sharing.open({ path: '/remote-support/session', opening });
  }

  #start(): void {
    if (!this.isAccepted || this.isStarted || !this.#offer) return;
    this.isStarted = true;
    const candidates = this.#candidates.splice(0);
    this.#tell('support-offer', { offer: this.#offer, iceServers: this.#iceServers, candidates });
  }

  #tell(event: string, payload: unknown): void {
    if (this.pageKey) desktop().send(this.pageKey, event, payload);
  }

  async #closePage(): Promise<void> {
    const page = this.#page;
    if (!page) return;
    const closed = new Promise<void>((resolve) => page.onClosed(resolve));
    desktop().send(page.key, 'support-over', null);
    const patience = setTimeout(() => void page.close(), PAGE_PATIENCE);
    await closed;
    clearTimeout(patience);
  }
}
