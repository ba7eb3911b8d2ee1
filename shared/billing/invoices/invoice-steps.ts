import type { CnsCodeLine } from '../act-line.ts';

/** What one step of making an invoice hands to the next: entry, then simulation or payment, then print. */
export interface InvoiceStepState {
  patientId?: number;
  /** The patient as shown; a matricule stands in parentheses. */
  selectedPatient?: string;
  /** The matricule as the CNS gets it. */
  matricule?: string;
  /** The acts of the CNS; on the way to a classic invoice, all acts. */
  codesCNS?: CnsCodeLine[];
  /** Of a direct payment: acts that the patient pays in full. */
  codesNotCNS?: CnsCodeLine[];
  medicalDetails?: MedicalDetails;
  customInvoiceNumber?: string;
  /** The idempotency key: retrying the write never creates a second invoice. */
  requestKey?: string;
  /** The memoire carries the information of code 009. */
  complementInformation?: boolean;
  /** A classic invoice that becomes this direct payment. */
  convertInvoiceId?: number;
  /** Where in the agenda to return. */
  calendarReturn?: { mode: 'practice' | 'doctor'; selectedPersonId: string };
  /** The newest of all invoices when the acts were begun. A later one of the patient may bill the same visit. */
  latestInvoiceId?: number;
  /** The day of the visit, which may be billed later. */
  visitDay?: string;
  v2?: boolean;
  econnector?: boolean;
  saas?: boolean;
}

/** The `details` of an invoice. */
export interface MedicalDetails {
  justification: string;
  medecin_prescripteur: string;
  date_ordonnance: string;
  numero_ordonnance: string;
  numero_titre: string;
}

export const noMedicalDetails: MedicalDetails = {
  justification: '',
  medecin_prescripteur: '',
  date_ordonnance: '',
  numero_ordonnance: '',
  numero_titre: '',
};

/** The transport by which a direct payment reaches the CNS. */
export const pidVariants = ['soap-v1', 'soap-v2', 'econnector', 'saas'] as const;
export type PidVariant = (typeof pidVariants)[number];

export function pidVariantOf({ v2, econnector, saas }: InvoiceStepState): PidVariant {
  if (!v2) return 'soap-v1';
  if (saas) return 'saas';
  return econnector ? 'econnector' : 'soap-v2';
}

export const pidVariantFlags = (variant: PidVariant) => ({
  v2: variant !== 'soap-v1',
  econnector: variant === 'econnector' || variant === 'saas',
  saas: variant === 'saas',
});

/** What an invoice from the agenda's queue carries through all its steps. It isn't part of the patient's draft. */
export const visitOf = (state: InvoiceStepState | null) => ({
  calendarReturn: state?.calendarReturn,
  visitDay: state?.visitDay,
});

/** The state with its acts in one list again, as the entry and the classic steps take them. */
export const withAllActs = ({ codesNotCNS = [], ...state }: InvoiceStepState): InvoiceStepState => ({
  ...state,
  codesCNS: [...(state.codesCNS ?? []), ...codesNotCNS],
});
