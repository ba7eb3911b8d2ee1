import type { InputInjector, Place, PrimaryScreen, RemoteInput } from '#desktop/desktop.ts';
import type { RemoteInputEvent } from './input-event.ts';

/** How long the operator's input is dropped once the user has moved the pointer herself. */
const HER_TURN = 1_000;
/** A display may have changed since. */
const SCREEN_AGE = 1_000;
/** More in one event comes from no wheel, and would go on after the session's end. */
const MOST_STEPS = 10;

/**
 * Every event of one accepted session passes here, one after the other. Closing it ends the input at once, whatever the
 * page or the relay still sends.
 */
export class InputGate {
  readonly #input: RemoteInput;
  readonly #injector: () => InputInjector;
  #queue: RemoteInputEvent[] = [];
  #running: Promise<void> | null = null;
  #isClosed = false;
  #isPaused = false;
  /** What releases the keys and buttons that he holds down. */
  readonly #held = new Map<string, () => Promise<unknown>>();
  #screen: { size: PrimaryScreen; at: number } | null = null;
  /** Where the pointer can be by his doing: some systems move it a moment later. */
  #known: Place[] = [];
  #droppedUntil = 0;

  /** `injector` is asked for each event, since it changes once the session has administrator rights. */
  constructor(input: RemoteInput, injector: () => InputInjector = () => input) {
    this.#input = input;
    this.#injector = injector;
  }

  receive(events: readonly RemoteInputEvent[]): void {
    if (this.#isClosed || this.#isPaused) return;
    this.#queue.push(...events);
    this.#running ??= this.#run();
  }

  /** While a question is open, so that he can't answer it. */
  async pause(isPaused: boolean): Promise<void> {
    this.#isPaused = isPaused;
    if (isPaused) await this.#empty();
  }

  /** Resolves once nothing moves and no key is down. */
  async close(): Promise<void> {
    this.#isClosed = true;
    await this.#empty();
  }

  async #empty(): Promise<void> {
    this.#queue = [];
    await this.#running;
    await this.#release();
  }

  async #run(): Promise<void> {
    for (let event = this.#queue.shift(); event; event = this.#queue.shift()) {
      const next = this.#queue[0];
      if (event.t === 'move' && next?.t === 'move') continue;
      await this.#apply(event).catch((error) =>
        console.error('[remote-desktop] inject failed', (error as Error).message),
      );
    }
    this.#running = null;
  }

  async #apply(event: RemoteInputEvent): Promise<void> {
    const place = 'x' in event ? await this.#pixelsOf(event) : null;
    // Right before the move, which would hide hers.
    if ((await this.#isHerTurn()) || this.#isStopped) return;
    const injector = this.#injector();
    if (place) await this.#move(injector, place);
    if (this.#isStopped) return;
    if (event.t === 'button') {
      const { button, down } = event;
      await this.#hold(`button ${button}`, down, (isDown) => injector.mouseButton(button, isDown));
    } else if (event.t === 'key') {
      const { code, down } = event;
      await this.#hold(`key ${code}`, down, (isDown) => injector.key(code, isDown));
    } else if (event.t === 'wheel') {
      await injector.scroll(limited(event.dx), limited(event.dy));
    } else if (event.t === 'text') {
      for (const letter of event.value) if (!this.#isStopped) await injector.typeText(letter);
    }
  }

  get #isStopped(): boolean {
    return this.#isClosed || this.#isPaused;
  }

  async #move(injector: InputInjector, { x, y }: Place): Promise<void> {
    await injector.moveMouse(x, y);
    this.#known = [{ x, y }, await this.#input.pointer()];
  }

  async #hold(name: string, isDown: boolean, press: (isDown: boolean) => Promise<unknown>): Promise<void> {
    // Noted first: it may be down although the answer got lost.
    if (isDown) this.#held.set(name, () => press(false));
    else this.#held.delete(name);
    await press(isDown);
  }

  async #release(): Promise<void> {
    const releases = [...this.#held.values()];
    this.#held.clear();
    await Promise.allSettled(releases.map((release) => release()));
  }

  /** Whether the pointer is elsewhere than he has put it. She may be on her way to the button that stops him. */
  async #isHerTurn(): Promise<boolean> {
    const place = await this.#input.pointer();
    const isMoved = this.#known.length > 0 && !this.#known.some((known) => isSame(known, place));
    if (isMoved) {
      this.#known = [place];
      this.#droppedUntil = Date.now() + HER_TURN;
      await this.#release();
    }
    return Date.now() < this.#droppedUntil;
  }

  async #pixelsOf({ x, y }: { x?: number; y?: number }): Promise<Place | null> {
    if (x === undefined || y === undefined) return null;
    if (!this.#screen || Date.now() - this.#screen.at > SCREEN_AGE)
      this.#screen = { size: await this.#input.primaryScreen(), at: Date.now() };
    const { left, top, width, height } = this.#screen.size;
    return { x: left + Math.round(x * width), y: top + Math.round(y * height) };
  }
}

const limited = (steps: number) => Math.max(-MOST_STEPS, Math.min(MOST_STEPS, steps));

/** Scaled displays round. */
const isSame = (a: Place, b: Place) => Math.abs(a.x - b.x) <= 1 && Math.abs(a.y - b.y) <= 1;
