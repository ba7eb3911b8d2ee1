import type { MatchKind } from '#shared/imports/doctena/classify.ts';

const ranks: readonly string[] = [
  'birthDate',
  'nameOtherBirthDate',
  'contact',
  'name',
  'nameAndBirthDate',
  'contactAndName',
  'matricule',
] satisfies MatchKind[];

/** How good a reason is, where several persons claim one card. */
export const matchRank = (matchedBy: string): number => ranks.indexOf(matchedBy);
