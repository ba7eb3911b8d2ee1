import { isObject, parseJson } from '../../json.ts';
import { cents, euros } from '../../money.ts';
import { blankCodeLine, type CnsCodeLine, isFilled } from '../act-line.ts';
import { suffixSlots } from '../codes/suffixes.ts';
import type { CnsAnomaly, PidSimulation, PidTotalResult } from '../direct-payment.ts';

/** An accident at work, paid for by the accident insurance. */
export interface InvoiceAccident {
  incidentDate: string;
  incidentNumber: string | null;
}

/** What an invoice was written from, whatever its kind. */
export interface InvoiceData {
  lines: CnsCodeLine[];
  accident?: InvoiceAccident;
  /** Only direct payments have totals of the CNS. */
  totalResult?: PidTotalResult;
  /** Why the CNS refused a direct payment. */
  anomalies?: CnsAnomaly[];
}

type Stored = Record<string, unknown>;

/**
 * Parses the `data` of an invoice, estimate, preview or failed direct payment: a list of act lines, or an object with
 * the lines and the accident or the CNS totals. Returns undefined if it is unreadable.
 */
export function readInvoiceData(data: string | null | undefined): InvoiceData | undefined {
  const stored = parseJson(data);
  if (Array.isArray(stored)) return { lines: readLines(stored) };
  if (!isObject(stored)) return;
  return {
    lines: [...readLines(stored.codesCNS), ...readLines(stored.codesNotCNS)],
    accident: stored.AAA as InvoiceAccident | undefined,
    totalResult: stored.totalResult as PidTotalResult | undefined,
    anomalies: stored.anomalies as CnsAnomaly[] | undefined,
  };
}

/** The `data` text of a classic invoice. */
export function writeClassicData(lines: readonly CnsCodeLine[], accident?: InvoiceAccident): string {
  const codesCNS = lines.filter(isFilled).map((line) => ({
    code: line.code,
    desc: line.desc,
    number: line.number,
    dent: line.dent,
    face: line.face,
    suffixes: line.suffixes,
    typeSeance: line.typeSeance,
    numeroSeance: line.numeroSeance,
    dateOfService: line.dateOfService,
    timeOfService: line.timeOfService,
    lieuExecution: line.lieuExecution,
    identifiantExecutant: line.identifiantExecutant,
    tarif: euros(cents(line.tarif)),
    is66Percent: line.is66Percent,
    isPlus66Percent: line.isPlus66Percent,
  }));
  return JSON.stringify(accident ? { codesCNS, AAA: accident } : codesCNS);
}

/** The `data` text of a direct payment: the lines as entered, with what the CNS and the patient pay of each. */
export function writeDirectPaymentData(entered: readonly CnsCodeLine[], simulation: PidSimulation): string {
  const codesCNS = simulation.lines.map((answer) => {
    const found = entered.find((line) => line.uuid === answer.identifiantPrestation);
    const line = found ?? blankCodeLine();
    return {
      euro: found ? '€' : '',
      code: line.code,
      dent: line.dent,
      face: line.face,
      dateOfService: line.dateOfService,
      timeOfService: line.timeOfService,
      suffixes: line.suffixes,
      description: line.desc,
      number: line.number,
      numeroSeance: line.numeroSeance,
      lieuExecution: line.lieuExecution,
      identifiantExecutant: line.identifiantExecutant,
      partStatutaire: euros(cents(answer.partStatutaire), '.'),
      participationPersonelle: euros(cents(answer.participationPersonelle), '.'),
    };
  });
  return JSON.stringify({ codesCNS, totalResult: simulation.total });
}

function readLines(stored: unknown): CnsCodeLine[] {
  return Array.isArray(stored) ? stored.filter(isObject).map(readLine).filter(isFilled) : [];
}

/** Alternative field names, used by lines from other sources. */
const otherNames: Record<string, string[]> = {
  code: ['Code'],
  desc: ['description'],
  number: ['quantity'],
  tarif: ['price', 'amount'],
};

/** The fields that `readLine` reads as texts. */
export const lineTextFields = [
  ...Object.keys(blankCodeLine()).filter((field) => field !== 'suffixes'),
  ...Object.values(otherNames).flat(),
  'partStatutaire',
  'participationPersonelle',
];

/** A line of any origin with all its fields as texts; what it lacks is empty. */
export function readLine(stored: Stored): CnsCodeLine {
  const { suffixes, ...blank } = blankCodeLine('1');
  const texts = Object.entries(blank).map(([field, empty]) => {
    const names = [field, ...(otherNames[field] ?? [])];
    return [field, names.map((name) => String(stored[name] ?? '').trim()).find(Boolean) ?? empty];
  });
  const line: CnsCodeLine = { ...stored, ...blank, suffixes, ...Object.fromEntries(texts) };
  return {
    ...line,
    suffixes: Array.isArray(stored.suffixes)
      ? suffixSlots(stored.suffixes.map((letter) => String(letter ?? '')))
      : suffixes,
    tarif: line.tarif ? euros(cents(line.tarif)) : sharedPrice(line),
  };
}

/** A line of a direct payment costs what the CNS and the patient pay of it. */
function sharedPrice({ partStatutaire, participationPersonelle }: CnsCodeLine): string {
  if (partStatutaire === undefined) return '';
  return euros(cents(partStatutaire) + cents(participationPersonelle));
}
