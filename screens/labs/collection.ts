import type { AnswerOf } from '../data/operations.ts';

export interface CollectionProps {
  view: AnswerOf<'get-regibox-collection'>;
  readOnly: boolean;
  /** Resolves once `view` shows what is stored. */
  reload(): Promise<unknown>;
}
