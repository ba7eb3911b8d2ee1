/*
 * Lists the columns of the act prescriptions and how each is held, with the key of the answer.
 */
import type { Layout } from '../../pages/columns.ts';

const common = { remarques: 'text', date_expiration: 'day' } as const;

export const actsLayout = (answerKey: string) =>
  ({ columns: { actes: 'json', ...common }, answerKey }) as const satisfies Layout;

export const psychotherapyLayout = {
  columns: { actes: 'json', disclaimer: 'flag', ...common },
  answerKey: 'psychotherapieId',
} as const satisfies Layout;

/**
 * There is no `actes` column, because the one act is fixed in `actMembers`.
 */
export const reportLayout = {
  columns: { disclaimer: 'flag', ...common },
  answerKey: 'rapportR1Id',
} as const satisfies Layout;
