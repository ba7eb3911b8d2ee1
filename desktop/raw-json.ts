/** A long answer that was written as JSON where it was made, away from the back end's own thread. */
export class RawJson {
  readonly json: Uint8Array;

  constructor(json: Uint8Array) {
    this.json = json;
  }
}
