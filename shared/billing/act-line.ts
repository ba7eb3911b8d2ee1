import { type Cents, cents } from '../money.ts';
import { readDecimal } from './codes/cns-codes.ts';
import { suffixSlots } from './codes/suffixes.ts';
import type { LineSource } from './line-sources.ts';

/** One act line of an invoice, an estimate or an editor. Change it through `changeLine`. */
export interface CnsCodeLine {
  /** The line's identity, by which the CNS answers name it. */
  uuid: string;
  code: string;
  desc: string;
  /** The quantity as typed; empty counts as 1. */
  number: string;
  /** The price of the whole line, "53,68"; empty while it has none. */
  tarif: string;
  /** Four slots, each one letter or empty. */
  suffixes: string[];
  dent: string;
  face: string;
  typeSeance: string;
  numeroSeance: string;
  dateOfService: string;
  timeOfService: string;
  lieuExecution: string;
  identifiantExecutant: string;
  /** Of a direct payment: what the CNS and the patient pay of the line, with a point. */
  partStatutaire?: string;
  participationPersonelle?: string;
  /** First class: the line costs 66 % of its normal price, or 66 % more. */
  is66Percent?: boolean;
  isPlus66Percent?: boolean;
  /** The order in which the price's factors were applied. */
  tarifPath?: TarifPath;
  /** One unit before suffixes, quantity and first class; the price follows it when one of them changes. */
  baseTarif?: Cents;
  /** What the line was made from. It travels beside an invoice's `data`, never in it. */
  sources?: LineSource[];
}

export type TarifPath = 'code' | 'template' | 'factorFirst';

export function blankCodeLine(quantity = ''): CnsCodeLine {
  return {
    uuid: crypto.randomUUID(),
    code: '',
    desc: '',
    number: quantity,
    tarif: '',
    suffixes: suffixSlots([]),
    dent: '',
    face: '',
    typeSeance: '',
    numeroSeance: '',
    dateOfService: '',
    timeOfService: '',
    lieuExecution: '',
    identifiantExecutant: '',
  };
}

/** False for the empty rows that editors offer. */
export const isFilled = ({ code, desc, tarif }: CnsCodeLine): boolean =>
  [code, desc, tarif].some((text) => text.trim());

/** How often the act was done; an empty or unreadable quantity counts once. */
export function quantityOf(line: Pick<CnsCodeLine, 'number'>): number {
  return Math.max(readDecimal(line.number) || 1, 1);
}

export const totalOf = (lines: readonly Pick<CnsCodeLine, 'tarif'>[]): Cents =>
  lines.reduce((total, line) => total + cents(line.tarif), 0);
