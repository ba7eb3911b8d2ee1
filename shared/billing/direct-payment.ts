import { cents, euros } from '../money.ts';
import type { CnsCodeLine } from './act-line.ts';

/** What the CNS objects to in a direct payment. */
export interface CnsAnomaly {
  /** "Refus", "Exclusion PID", "INTERNAL_ERROR" … */
  type: string;
  code: string;
  id: string;
  motif: string;
}

/** One act line as the CNS answers a simulation. Amounts are texts of euros with a point. */
export interface PidSimulationLine {
  /** The `uuid` of the act line. */
  identifiantPrestation: string;
  nombreActeRembourse: string;
  partStatutaire: string;
  participationPersonelle: string;
  montantOpposable: string;
  anomalies: CnsAnomaly[];
}

/** The totals of a simulation, stored with the resulting invoice. */
export interface PidTotalResult {
  identifiantReponseSimulation: string;
  idMemoireHonoraire: string;
  matricule: string;
  totalParticipationPersonelle: string;
  totalPartStatutaire: string;
  sommeTotale?: string;
  anomalies: CnsAnomaly[];
  dateEtablissementMemoireHonoraire: string;
  correlationID?: string;
}

/** The answer to a validation: the payment, or the anomalies for which there is none. */
export interface PidPaymentResult {
  montantPartStatutaire: string;
  montantRecouvrement: string;
  montantPaye: string;
  identifiantInitiationPaiement: string;
  anomalies: CnsAnomaly[];
}

export interface PidSimulation {
  total: PidTotalResult;
  lines: PidSimulationLine[];
}

/** The CNS won't pay while one of these stands. */
export const isBlocking = ({ type }: CnsAnomaly): boolean =>
  ['Refus', 'Exclusion PID', 'INTERNAL_ERROR'].includes(type);

export const anomaliesOf = ({ total, lines }: PidSimulation): CnsAnomaly[] =>
  [total, ...lines].flatMap(({ anomalies }) => anomalies);

/**
 * The CNS answer joined with what the doctor charges: the patient pays what goes beyond the tariff of the CNS, all of
 * an act that the CNS gives nothing for, and all acts that it doesn't know.
 */
export function mergeSimulation(
  answer: PidSimulation,
  codesCNS: readonly CnsCodeLine[],
  codesNotCNS: readonly CnsCodeLine[],
): PidSimulation {
  const lines = [
    ...answer.lines.map((line) => withCharged(line, codesCNS)),
    ...codesNotCNS.map(paidByPatient),
  ];
  const sum = (field: 'partStatutaire' | 'participationPersonelle') =>
    euros(
      lines.reduce((total, line) => total + cents(line[field]), 0),
      '.',
    );
  const total = {
    ...answer.total,
    totalPartStatutaire: sum('partStatutaire'),
    totalParticipationPersonelle: sum('participationPersonelle'),
  };
  return { total, lines };
}

function withCharged(answer: PidSimulationLine, entered: readonly CnsCodeLine[]): PidSimulationLine {
  const line = entered.find(({ uuid }) => uuid === answer.identifiantPrestation);
  if (!line) return answer;
  const charged = cents(line.tarif);
  const byCns = cents(answer.partStatutaire);
  const nothingGiven = byCns === 0 && cents(answer.participationPersonelle) === 0;
  if (charged <= cents(answer.montantOpposable) && !nothingGiven) return answer;
  return {
    ...answer,
    montantOpposable: euros(charged, '.'),
    participationPersonelle: euros(charged - byCns, '.'),
  };
}

function paidByPatient(line: CnsCodeLine): PidSimulationLine {
  const charged = euros(cents(line.tarif), '.');
  return {
    identifiantPrestation: line.uuid,
    nombreActeRembourse: '0',
    partStatutaire: '0.00',
    participationPersonelle: charged,
    montantOpposable: charged,
    anomalies: [],
  };
}
