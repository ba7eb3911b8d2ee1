/** Why another agenda's feed couldn't be read. */
export type IcsFeedError =
  'invalid-url' | 'no-browser' | 'browser-failed' | 'rate-limited' | 'rejected' | 'unreachable' | 'not-ics';

/** One day of another agenda's feed. With an `error`, the entries come from the last good copy, if there is one. */
export interface IcsQueueResult {
  configured: boolean;
  error: IcsFeedError | null;
  /** When a rate-limited feed may be asked again. */
  retryAt: string | null;
  entries: IcsQueueEntry[];
  refreshMinutes: number;
}

export interface IcsQueueEntry {
  /** "uid|start|index" */
  key: string;
  /** ISO 8601 instants. */
  start: string;
  end: string | null;
  title: string;
  /** The cards whose names match the title. */
  patients: IcsQueuePatient[];
}

export const icsPatientTexts = [
  ...([
    'surname',
    'maidenName',
    'name',
    'phone',
    'additionalPhone',
    'insurance',
    'additionalInsurance',
  ] as const),
  ...(['address', 'houseNumber', 'postalCode', 'city', 'country'] as const),
];

export interface IcsQueuePatient extends Record<(typeof icsPatientTexts)[number], string> {
  id: number;
  matricule: string;
  noMatricule: boolean;
  birthDate: string | null;
  /** What the patient was invoiced that day. */
  invoicedCodes: InvoicedCode[];
}

export interface InvoicedCode {
  code: string;
  quantity: number;
  /** The latest day for which it was billed. Empty if one of them is the bill's own day. */
  day: string;
}
