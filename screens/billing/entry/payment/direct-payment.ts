/*
 * Turns a patient and his acts into the state of a direct payment, and remembers per doctor which
 * transport was used. `directPayment` builds on the classic state, so both kinds of invoice share
 * their basic fields, and returns a translated reason instead when a condition fails.
 */
import i18next from 'i18next';
import type { CnsCodeLine } from '#shared/billing/act-line.ts';
import { type CnsCodeTable, isCoveredByCns } from '#shared/billing/codes/cns-codes.ts';
import {
  type InvoiceStepState,
  type PidVariant,
  pidVariantFlags,
} from '#shared/billing/invoices/invoice-steps.ts';
import { type Text, text } from '../../../data/text.ts';
import type { Patient } from '../../../patients/current-patient.ts';
import { classicInvoice } from './classic-invoice.ts';

/**
 * Serves as the menu's list, in this order, and as the set of values that `get` accepts from the
 * storage.
 */
export const pidVariantNames: Record<PidVariant, Text> = {
  'soap-v2': text('commonButtons.pidV2', 'Avec le certificat du médecin'),
  saas: text('commonButtons.pidSaas', 'Par l’eConnector de Vuzo'),
  econnector: text('commonButtons.pidEconnector', 'Par l’eConnector de cet ordinateur'),
  'soap-v1': text('commonButtons.pidV1Old', 'Avec le certificat, ancienne version'),
};

/** The transport that this workstation last used for the doctor. */
export const lastPidVariant = {
  get(doctor: string | undefined): PidVariant {
    const stored = localStorage.getItem(`pid-variant/${doctor}`) ?? '';
    // A missing or outdated entry falls back to 'soap-v2'. `Object.hasOwn` also keeps out
    // inherited names such as 'toString'.
    return Object.hasOwn(pidVariantNames, stored) ? (stored as PidVariant) : 'soap-v2';
  },
  set: (doctor: string | undefined, variant: PidVariant) =>
    localStorage.setItem(`pid-variant/${doctor}`, variant),
};

/** Returns the initial state of a direct payment, or why the acts can't be paid that way. */
export function directPayment(
  patient: Patient,
  lines: readonly CnsCodeLine[],
  codes: CnsCodeTable,
  variant: PidVariant,
): InvoiceStepState | string {
  const matricule = String(patient.matricule ?? '');
  // A first digit from 1 to 9 and twelve more make 13. A missing matricule, one of 11 digits or
  // one with a leading 0 is turned down.
  if (patient.no_matricule || !/^[1-9]\d{12}$/.test(matricule)) {
    return i18next.t(
      'invoiceStep1Page.matricule13',
      'Le paiement direct demande un matricule à 13 chiffres.',
    );
  }
  const codesCNS = lines.filter(({ code }) => isCoveredByCns(codes, code));
  if (!codesCNS.length) {
    return i18next.t(
      'invoiceStep1Page.atLeastOneCnsCode',
      'Le paiement direct demande au moins un acte de la CNS.',
    );
  }
  // The complement of `codesCNS`, compared by object identity. Of three acts with two covered, two
  // are paid directly and the third is carried along separately.
  const codesNotCNS = lines.filter((line) => !codesCNS.includes(line));
  return { ...classicInvoice(patient, codesCNS), codesNotCNS, matricule, ...pidVariantFlags(variant) };
}
