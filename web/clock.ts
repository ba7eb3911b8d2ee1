declare const DEMO_BUILT_AT: number;

const DAY = 24 * 60 * 60 * 1000;
const RealDate = Date;
const offset = Math.floor((RealDate.now() - DEMO_BUILT_AT) / DAY) * DAY;

/** In the demo it is always the day on which it was built: its agenda is full, and its newest invoices are of today. */
globalThis.Date = class extends RealDate {
  constructor(...values: unknown[]) {
    if (values.length) super(...(values as [number]));
    else super(RealDate.now() - offset);
  }
  static override now = () => RealDate.now() - offset;
} as DateConstructor;
