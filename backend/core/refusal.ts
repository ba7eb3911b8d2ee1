/**
 * An expected "no" of the back end: it reaches the screen as its code, where a table of texts speaks for it.
 * Anything else that is thrown is a fault and is reported.
 */
export class Refusal extends Error {
  constructor(
    readonly code: string,
    readonly detail: Readonly<Record<string, unknown>> = {},
  ) {
    super(code);
    this.name = 'Refusal';
  }
}

export function refuse(code: string, detail?: Readonly<Record<string, unknown>>): never {
  throw new Refusal(code, detail);
}
