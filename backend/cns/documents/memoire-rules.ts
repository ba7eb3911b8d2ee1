import type { CnsCodeLine } from '#shared/billing/act-line.ts';
import {
  type ContactField,
  contactMaxima,
  type LineRule,
  type MemoireFindings,
} from '#shared/cns/memoire-findings.ts';
import { refuse } from '../../core/refusal.ts';
import { doctorContact, lastNameOf } from './contacts.ts';
import { type Memoire, valuesOf } from './memoire.ts';
import { recipientContact } from './memoire-document.ts';

const LONGEST_NUMBER = 10;
const PRINTED_LINE_LENGTH = 150;

/** Refuses a memoire that the CNS couldn't print in full, with everything that is wrong. */
export function checkMemoire(memoire: Memoire): void {
  const { number, details } = memoire;
  if (number.length > LONGEST_NUMBER) refuse('cns_memoire_number', { number });
  // A capital is about a third wider.
  const width = details.medicalText.length + (details.medicalText.match(/\p{Lu}/gu)?.length ?? 0) / 3;
  const findings: MemoireFindings = {
    contacts: contactFindings(memoire),
    lines: memoire.lines.flatMap((line, index) =>
      (Object.keys(lineRules) as LineRule[]).flatMap((rule) =>
        lineRules[rule](line).map((value) => ({ line: index + 1, rule, value: shown(value) })),
      ),
    ),
    medicalText: width > PRINTED_LINE_LENGTH ? shown(details.medicalText) : null,
  };
  if (findings.contacts.length || findings.lines.length || findings.medicalText)
    refuse('cns_memoire_invalid', findings);
}

const unless =
  (pattern: RegExp, ...names: string[]) =>
  (line: CnsCodeLine) =>
    valuesOf(line, ...names).filter((value) => !pattern.test(value));

/** Each rule returns the values that break it. */
const lineRules: Record<LineRule, (line: CnsCodeLine) => string[]> = {
  dent: (line) => [valuesOf(line, 'dent').join(', ')].filter((teeth) => teeth.length > 3),
  face: unless(/^.{0,6}$/, 'face'),
  suffix: unless(/^.{0,3}$/, 'suffixes', 'suffix'),
  prefix: unless(/^.{0,3}$/, 'prefixes', 'prefix'),
  numeroSeance: unless(/^.$/, 'numeroSeance'),
  number: unless(/^0*\d{1,2}$/, 'number'),
  executant: unless(/^\d{8}$/, 'identifiantExecutant', 'codeExecutant'),
  lieuExecution: unless(/^(0[125-9]|[1-5]\d|60)$/, 'lieuExecution'),
  code: unless(/^.{0,10}$/, 'code'),
  libelle: unless(/^.{0,1600}$/s, 'libelle', 'description', 'desc'),
};

function contactFindings(memoire: Memoire): MemoireFindings['contacts'] {
  const doctor = doctorContact(memoire.doctor);
  const receiver = recipientContact(memoire);
  const owners: [
    MemoireFindings['contacts'][number]['owner'],
    Partial<Record<ContactField, string | null>>,
  ][] = [
    ['doctor', { ...doctor, ...doctor.address, bankDetails: memoire.transferText }],
    ['receiver', { ...receiver, ...(receiver.address.rue ? receiver.address : {}) }],
    ['patient', { nom: lastNameOf(memoire.patient), prenom: memoire.patient.name }],
  ];
  return owners.flatMap(([owner, values]) =>
    (Object.keys(contactMaxima) as ContactField[]).flatMap((field) => {
      const value = values[field] ?? '';
      return value.length > contactMaxima[field] ? { owner, field, value: shown(value) } : [];
    }),
  );
}

const shown = (value: string) => (value.length > 40 ? `${value.slice(0, 40)}…` : value);
