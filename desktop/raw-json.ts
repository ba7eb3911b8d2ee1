/** A large answer that a worker has already serialised as JSON. */
export class RawJson {
  readonly json: Uint8Array;

  constructor(json: Uint8Array) {
    this.json = json;
  }
}
