import type { CnsCodeLine } from './act-line.ts';

interface MemoireRule {
  label: string;
  rule: string;
  values: (line: CnsCodeLine) => string[];
  admits: RegExp;
}

/** The CNS's constraints on a memoire's fields. An empty field is valid, because the memoire has a default for it. */
export const memoireRules = {
  dent: {
    label: 'Dent',
    rule: 'une seule dent par ligne, 3 caractères au maximum.',
    values: (line) => [line.dent],
    admits: /^.{0,3}$/s,
  },
  face: {
    label: 'Face',
    rule: '6 caractères au maximum par face.',
    values: (line) => [line.face],
    admits: /^.{0,6}$/s,
  },
  suffix: {
    label: 'Suffixe',
    rule: '3 caractères au maximum.',
    values: (line) => line.suffixes,
    admits: /^.{0,3}$/s,
  },
  numeroSeance: {
    label: 'N° de séance',
    rule: 'un seul chiffre.',
    values: (line) => [line.numeroSeance],
    admits: /^\d?$/,
  },
  number: {
    label: 'Nombre',
    rule: 'un nombre entier de 1 à 99.',
    values: (line) => [line.number],
    admits: /^(0|[1-9]\d?)?$/,
  },
  executant: {
    label: 'Exécutant',
    rule: 'un code prestataire à 8 chiffres.',
    values: (line) => [line.identifiantExecutant],
    admits: /^(\d{8})?$/,
  },
  lieuExecution: {
    label: "Lieu d'exécution",
    rule: 'un code de lieu de la CNS (01, 02, 05 à 60).',
    values: (line) => [line.lieuExecution],
    admits: /^(0[125-9]|[1-5]\d|60)?$/,
  },
  code: {
    label: 'Code',
    rule: '10 caractères au maximum, sans préfixe ni suffixe.',
    values: (line) => [line.code],
    admits: /^.{0,10}$/s,
  },
  libelle: {
    label: 'Libellé',
    rule: '1600 caractères au maximum.',
    values: (line) => [line.desc],
    admits: /^.{0,1600}$/s,
  },
} satisfies Record<string, MemoireRule>;

export interface LineProblem {
  field: keyof typeof memoireRules;
  /** Shortened for a message. */
  value: string;
}

/** The fields of a line that the CNS would refuse. */
export function checkMemoireLine(line: CnsCodeLine): LineProblem[] {
  const rules = Object.entries(memoireRules) as [LineProblem['field'], MemoireRule][];
  return rules.flatMap(([field, { values, admits }]) =>
    values(line)
      .map((value) => value.trim())
      .filter((value) => !admits.test(value))
      .map((value) => ({ field, value: value.length > 40 ? `${value.slice(0, 40)}…` : value })),
  );
}
