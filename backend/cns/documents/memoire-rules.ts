/*
 * Checks a memoire before its deposit and refuses it with a list of what doesn't fit. The two
 * exported checks collect findings about contacts, acts and the medical text, and `refuseFindings`
 * turns them into a single refusal. The contact values come from the same functions that write the
 * document, so what is measured is what would be sent.
 */
import { checkMemoireLine, fitsPrintedLine } from '#shared/billing/line-checks.ts';
import { type ContactField, contactMaxima, type MemoireFindings } from '#shared/cns/memoire-findings.ts';
import { refuse } from '../../core/refusal.ts';
import { doctorContact, lastNameOf } from './contacts.ts';
import type { Memoire } from './memoire.ts';
import { recipientContact } from './memoire-document.ts';

const LONGEST_NUMBER = 10;

/** Refuses a memoire that the CNS couldn't print in full, with everything that is wrong. */
export function checkMemoire(memoire: Memoire): void {
  const { number, details } = memoire;
  // Refused by itself, before the findings are gathered: a number of 11 characters stops here.
  if (number.length > LONGEST_NUMBER) refuse('cns_memoire_number', { number });
  refuseFindings({
    contacts: contactFindings(memoire),
    lines: lineFindings(memoire),
    medicalText: fitsPrintedLine(details.medicalText) ? null : shown(details.medicalText),
  });
}

/** For the ways on which we print the memoire ourselves: a quantity of 1.5 would arrive as 1, at the price of 1.5. */
export function checkQuantities(memoire: Memoire): void {
  const lines = lineFindings(memoire).filter(({ rule }) => rule === 'number');
  refuseFindings({ contacts: [], lines, medicalText: null });
}

/**
 * Does nothing if both lists are empty and there is no medical text to report.
 */
function refuseFindings(findings: MemoireFindings): void {
  if (findings.contacts.length || findings.lines.length || findings.medicalText)
    refuse('cns_memoire_invalid', findings);
}

/**
 * Counts the acts from 1. One act can give several findings, one for each rule it breaks.
 */
const lineFindings = ({ lines }: Memoire): MemoireFindings['lines'] =>
  lines.flatMap((line, index) =>
    checkMemoireLine(line).map(({ rule, value }) => ({ line: index + 1, rule, value: shown(value) })),
  );

/**
 * The receiver's address is measured only if it has a street, because `deployedContacts` leaves
 * the whole recipient out otherwise.
 */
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
      // A field that an owner doesn't have counts as empty and passes, such as the patient's
      // telephone. A value of exactly the maximum length passes too.
      const value = values[field] ?? '';
      return value.length > contactMaxima[field] ? { owner, field, value: shown(value) } : [];
    }),
  );
}

/**
 * Keeps the refusal short: 40 characters stay whole, while 41 become the first 40 and an ellipsis.
 */
const shown = (value: string) => (value.length > 40 ? `${value.slice(0, 40)}…` : value);
