import { workLeaveDiagnosisCodes } from '#shared/documents/kinds/certTravail/diagnosis-codes.ts';
import type { AnswerOf } from '../../data/operations.ts';

export type Favourite = AnswerOf<'get-certificate-travail-codes-favorites'>[number];
export type CodeType = Favourite['codeType'];

const MATCH_LIMIT = 50;

const diagnoses = workLeaveDiagnosisCodes.map(({ code, icd10, label }) => ({
  code,
  label: `${icd10} ${label}`.trim(),
}));

/** Returns the first codes of a type whose code or label contains the text, in the order of their list. */
export function findCodes(
  codeType: CodeType,
  typed: string,
  icd10: readonly { code: string; label: string }[],
): Favourite[] {
  const query = typed.trim().toLowerCase();
  return (codeType === 'icd10' ? icd10 : diagnoses)
    .filter(({ code, label }) => `${code} ${label}`.toLowerCase().includes(query))
    .slice(0, MATCH_LIMIT)
    .map(({ code, label }) => ({ code, label, codeType }));
}

export const isSameCode = (one: Favourite, other: Favourite): boolean =>
  one.code === other.code && one.codeType === other.codeType;
