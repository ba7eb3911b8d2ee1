import type { RemoteInput } from '#desktop/desktop.ts';

const INTERVAL = 400;

/** Keeps the clipboards of the user and the operator alike, from the moment when she accepts. */
export class SharedClipboard {
  readonly #input: RemoteInput;
  readonly #send: (text: string) => void;
  /** What was copied before she accepted. It is never sent, also if it comes back later. */
  #before: string | null = null;
  #last = '';
  #timer: NodeJS.Timeout | undefined;
  #isOver = false;

  constructor(input: RemoteInput, send: (text: string) => void) {
    this.#input = input;
    this.#send = send;
  }

  async leaveOutPresent(): Promise<void> {
    this.#before = await this.#read();
  }

  follow(): void {
    clearTimeout(this.#timer);
    this.#timer = setTimeout(() => void this.#compare().then(() => this.#isOver || this.follow()), INTERVAL);
  }

  async write(text: string): Promise<void> {
    if (text === this.#last) return;
    this.#last = text;
    await this.#input.writeClipboard(text);
  }

  stop(): void {
    this.#isOver = true;
    clearTimeout(this.#timer);
  }

  async #compare(): Promise<void> {
    const text = await this.#read();
    if (this.#isOver || text === null) return;
    this.#before ??= text;
    if (!text || text === this.#last || text === this.#before) return;
    this.#last = text;
    this.#send(text);
  }

  /** Null if the system doesn't tell. */
  #read(): Promise<string | null> {
    return this.#input.readClipboard().catch(() => null);
  }
}
