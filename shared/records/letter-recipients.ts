import { asObject, isObject } from '../json.ts';

/** To whom a letter goes besides the patient. */
export interface LetterRecipients {
  patient_copies: number;
  doctors: LetterDoctorRecipient[];
}

export interface LetterDoctorRecipient {
  /** Negative for a recipient who was typed by hand. */
  id: number;
  /** Title, first name, surname. */
  t: string;
  n: string;
  s: string;
  /** House number, street, postal code, town. */
  h_num: string;
  st: string;
  p: string;
  c: string;
  sex: number | null;
  /** Specialities. */
  sp: string[];
  /** The address as typed by hand. */
  lines?: string[];
}

const USUAL_COPIES = 1;
export const MOST_COPIES = 10;
/** What fits the window of an envelope. */
export const MOST_ADDRESS_LINES = 6;

/** The recipients stored with a letter, as far as they can be read. */
export function parseLetterRecipients(value: unknown): LetterRecipients | null {
  if (!isObject(value)) return null;
  const { patient_copies: copies, doctors } = value;
  const known = new Map<number, LetterDoctorRecipient>();
  for (const entry of Array.isArray(doctors) ? doctors : []) {
    const doctor = normalizeLetterDoctorRecipient(entry);
    if (doctor && !known.has(doctor.id)) known.set(doctor.id, doctor);
  }
  return {
    patient_copies: Number.isInteger(copies)
      ? Math.min(Math.max(copies as number, 0), MOST_COPIES)
      : USUAL_COPIES,
    doctors: [...known.values()],
  };
}

export function normalizeLetterDoctorRecipient(value: unknown): LetterDoctorRecipient | null {
  if (!isObject(value) || !Number.isInteger(value.id)) return null;
  const text = (name: string) => (typeof value[name] === 'string' ? value[name] : '');
  const lines = letterAddressLines(value.lines).slice(0, MOST_ADDRESS_LINES);
  return {
    id: value.id as number,
    t: text('t'),
    n: text('n'),
    s: text('s'),
    h_num: text('h_num'),
    st: text('st'),
    p: text('p'),
    c: text('c'),
    sex: typeof value.sex === 'number' ? value.sex : null,
    sp: Array.isArray(value.sp) ? value.sp.filter((name) => typeof name === 'string') : [],
    ...(lines.length ? { lines } : {}),
  };
}

/** An address as typed, without its empty lines. */
export function letterAddressLines(value: unknown): string[] {
  const lines = typeof value === 'string' ? value.split(/\r?\n/) : Array.isArray(value) ? value : [];
  return lines.flatMap((line) => (typeof line === 'string' && line.trim() ? line.trim() : []));
}

/** An address that is being typed: `pending` until it is added to the recipients. */
export function manualAddressState(value: unknown): {
  lines: string[];
  tooManyLines: boolean;
  pending: boolean;
} {
  const lines = letterAddressLines(value);
  return { lines, tooManyLines: lines.length > MOST_ADDRESS_LINES, pending: lines.length > 0 };
}

export const hasManualAddress = ({ lines }: LetterDoctorRecipient): boolean => Boolean(lines?.length);

/** Which colleagues get a letter by another way than paper, and the key under which it is sent to each of them once. */
export interface LetterDelivery {
  key: string;
  colleagues: number[];
  /** Those who have it. It stands with the letter, so that each database of the doctor knows. */
  sent: LetterReceipt[];
}

export interface LetterReceipt {
  id: number;
  name: string;
  /** An ISO time. */
  at: string;
}

export function parseLetterDelivery(value: unknown): LetterDelivery | undefined {
  const { key, colleagues, sent } = asObject(value);
  if (typeof key !== 'string' || !Array.isArray(colleagues)) return undefined;
  return {
    key,
    colleagues,
    sent: Array.isArray(sent) ? (sent.filter(isObject) as unknown as LetterReceipt[]) : [],
  };
}
