import type { ImageProblem } from '#shared/imaging/decoded-image.ts';

/** A reason that the user can understand. */
export class Undecodable extends Error {
  constructor(readonly problem: ImageProblem) {
    super(problem);
  }
}

export function fail(problem: ImageProblem): never {
  throw new Undecodable(problem);
}
