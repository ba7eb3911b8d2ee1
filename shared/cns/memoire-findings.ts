import type { LineRule } from '../billing/line-checks.ts';

/** The longest values that the deposit's contact blocks take. Those of names and addresses are assumed. */
export const contactMaxima = {
  titre: 50,
  nom: 100,
  prenom: 100,
  numeroRue: 10,
  rue: 100,
  codePays: 2,
  codePostal: 10,
  localite: 100,
  telephone: 24,
  fax: 24,
  email: 100,
  bankDetails: 2500,
};
export type ContactField = keyof typeof contactMaxima;

/** Why the CNS couldn't print a memoire. Values are cut for display, and lines count from 1. */
export type MemoireFindings = {
  contacts: { owner: 'doctor' | 'receiver' | 'patient'; field: ContactField; value: string }[];
  lines: { line: number; rule: LineRule; value: string }[];
  medicalText: string | null;
};
