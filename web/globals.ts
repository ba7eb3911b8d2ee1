import './clock.ts';
import { Buffer } from 'buffer';
import { EventEmitter } from 'events';

/** What the back end expects of Node.js besides its modules. Imported before everything else. */
const process = Object.assign(new EventEmitter(), {
  arch: 'x64',
  cwd: () => '/',
  env: {} as Record<string, string>,
  execPath: '',
  exit: () => {},
  memoryUsage: Object.assign(() => ({ rss: 0 }), { rss: () => 0 }),
  nextTick: (run: (...values: unknown[]) => void, ...values: unknown[]) =>
    queueMicrotask(() => run(...values)),
  pid: 1,
  // No branch for one system's programs fits a browser; those for Linux ask the least.
  platform: 'linux',
  stderr: { write: () => true },
  stdout: { write: () => true },
  version: 'v26.0.0',
  // Without a version of Node.js, packages take their way for browsers.
  versions: {},
});

// The package lacks this encoding.
const fromBytes = Buffer.from as (source: unknown, ...how: unknown[]) => Buffer;
const toText = Buffer.prototype.toString;
Buffer.from = ((source: unknown, encoding: unknown, ...how: unknown[]) =>
  fromBytes(source, encoding === 'base64url' ? 'base64' : encoding, ...how)) as typeof Buffer.from;
Buffer.prototype.toString = function (this: Buffer, encoding?: BufferEncoding, from?: number, to?: number) {
  if (encoding !== 'base64url') return toText.call(this, encoding, from, to);
  return toText.call(this, 'base64', from, to).replace(/=+$/, '').replaceAll('+', '-').replaceAll('/', '_');
};

/** A timer of Node.js is an object that can be told not to keep the process alive. */
class Timer {
  id: number;

  constructor(
    readonly start: () => number,
    readonly stop: (id: number) => void,
  ) {
    this.id = start();
  }

  ref = () => this;
  unref = () => this;
  refresh() {
    this.stop(this.id);
    this.id = this.start();
    return this;
  }
  close = () => this.stop(this.id);
  [Symbol.toPrimitive] = () => this.id;
}

const { setTimeout, setInterval } = globalThis;
const stopTimeout = globalThis.clearTimeout.bind(globalThis);
const stopInterval = globalThis.clearInterval.bind(globalThis);
type Run = (...values: unknown[]) => void;
const stopper = (stop: (id: number) => void) => (timer?: Timer | number | null) =>
  stop(timer instanceof Timer ? timer.id : (timer ?? 0));

Object.assign(globalThis, {
  Buffer,
  global: globalThis,
  process,
  setTimeout: (run: Run, ms?: number, ...values: unknown[]) =>
    new Timer(() => setTimeout(run, ms, ...values) as unknown as number, stopTimeout),
  setInterval: (run: Run, ms?: number, ...values: unknown[]) =>
    new Timer(() => setInterval(run, ms, ...values) as unknown as number, stopInterval),
  setImmediate: (run: Run, ...values: unknown[]) =>
    new Timer(() => setTimeout(run, 0, ...values) as unknown as number, stopTimeout),
  clearTimeout: stopper(stopTimeout),
  clearInterval: stopper(stopInterval),
  clearImmediate: stopper(stopTimeout),
});
