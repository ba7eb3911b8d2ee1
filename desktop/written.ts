/** A long answer that was written as JSON where it was made, away from the back end's own thread. */
export class Written {
  readonly json: string;

  constructor(json: string) {
    this.json = json;
  }
}

export const jsonOf = (answer: unknown): string | undefined =>
  answer instanceof Written ? answer.json : JSON.stringify(answer);
