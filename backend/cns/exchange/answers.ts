import type { CnsAnomaly, PidPaymentResult, PidSimulation } from '#shared/billing/direct-payment.ts';
import { cnsAnswerErrorTexts, readAnomalies } from '#shared/cns/anomalies.ts';
import { asObject, isObject } from '#shared/json.ts';

/*
 * The readers of the CNS's answers. They take the eConnector's JSON, or a SOAP answer turned into the same shape, and
 * throw if something is missing.
 */

/** The answer to a deposit, a cancellation, a certificate or a revocation. */
export interface DocumentAnswer {
  /** True if the CNS confirmed, false if it said no, and null if the answer says neither. */
  statut: boolean | null;
  anomalies: CnsAnomaly[];
  /** The answer's messages and anomalies as texts. */
  errors: string[];
  /** The whole answer, with the originals that it may hold. */
  data: Record<string, unknown>;
}

export function readDocumentAnswer(answer: unknown): DocumentAnswer {
  if (!isObject(answer) || !Object.keys(answer).length) throw new Error('Empty response from CNS');
  const statut = String(findMember(answer, 'statut'));
  return {
    statut: statut === 'true' || (statut === 'false' ? false : null),
    anomalies: readAnomalies(findMember(answer, 'anomalies')),
    errors: cnsAnswerErrorTexts(answer),
    data: answer,
  };
}

/** The answer doesn't repeat the memoire's date: the caller adds the one that it sent. */
export function readSimulation(answer: unknown): PidSimulation {
  const totals = member(answer, 'utaRetour');
  const lines = member(member(totals, 'lignes'), 'ligneUTARetour') || [];
  const { sommeTotale, correlationID } = { ...asObject(answer), ...asObject(totals) };
  return {
    total: {
      ...texts(totals, 'identifiantReponseSimulation', 'idMemoireHonoraire', 'matricule'),
      ...amounts(totals, 'totalParticipationPersonelle', 'totalPartStatutaire'),
      ...(sommeTotale != null && { sommeTotale: String(sommeTotale) }),
      ...(typeof correlationID === 'string' && { correlationID }),
      anomalies: readAnomalies(member(totals, 'anomalies')),
      dateEtablissementMemoireHonoraire: '',
    },
    lines: [lines].flat().map((line) => ({
      ...texts(line, 'identifiantPrestation', 'nombreActeRembourse'),
      ...amounts(line, 'partStatutaire', 'participationPersonelle', 'montantOpposable'),
      anomalies: readAnomalies(member(line, 'anomalies')),
    })),
  };
}

export function readContestation(answer: unknown): string {
  const id = findMember(answer, 'identifiantReponseContestation');
  if (!id) throw new Error('The answer has no identifiantReponseContestation');
  return String(id);
}

/** A reply names the payment or says why there is none. Anything else proves neither. */
export function readPayment(answer: unknown): PidPaymentResult {
  const text = (name: string) => String(findMember(answer, name) ?? '');
  const payment = {
    montantPartStatutaire: text('montantPartStatutaire'),
    montantRecouvrement: text('montantRecouvrement'),
    montantPaye: text('montantPaye'),
    identifiantInitiationPaiement: text('identifiantInitiationPaiement'),
    anomalies: readAnomalies(findMember(answer, 'anomalies')),
  };
  if (payment.identifiantInitiationPaiement || payment.anomalies.length) return payment;
  throw new Error('The answer holds no CNS payment reply');
}

/** The first member of this name, the shallowest first. */
export function findMember(answer: unknown, name: string): unknown {
  for (let level = [answer]; level.length; level = level.flatMap((each) => Object.values(asObject(each)))) {
    const found = level.map((each) => asObject(each)[name]).find((value) => value != null);
    if (found !== undefined) return found;
  }
  return undefined;
}

/** XML and JSON spell the same names in different cases. */
const member = (parent: unknown, name: string): unknown =>
  Object.entries(asObject(parent)).find(([key]) => key.toLowerCase() === name.toLowerCase())?.[1];

function texts<Name extends string>(parent: unknown, ...names: Name[]) {
  const entries = names.map((name) => {
    const value = member(parent, name);
    if (typeof value !== 'string' && typeof value !== 'number') throw new Error(`The answer has no ${name}`);
    return [name, String(value)];
  });
  return Object.fromEntries(entries) as Record<Name, string>;
}

function amounts<Name extends string>(parent: unknown, ...names: Name[]) {
  const read = texts(parent, ...names);
  const wrong = names.find((name) => !/^(-?\d+(\.\d+)?)?$/.test(read[name]));
  if (wrong) throw new Error(`The answer's ${wrong} is not an amount`);
  return read;
}
