/*
 * Checks a prescription before it is used, either for a request to the CNS or with a title that
 * the patient already has. Both validators build a list of problem-or-false by field, and `found`
 * keeps the real ones, so an empty object means that nothing was found. Each field reports one
 * problem, the first in its chain of `||`.
 */
import { isAccidentNumber } from '../billing/accident.ts';
import { validatePrescriberCode } from '../doctors/provider-code.ts';
import { isGeneratedMatricule, isPlaceholder } from '../patients/matricule.ts';
import type { HealthNetConfig } from './config.ts';
import type { OrdonnanceRecord } from './records.ts';

export type OrdonnanceField =
  | 'scan'
  | 'patient'
  | 'date'
  | 'prescriber'
  | 'accident'
  | 'type'
  | 'pathologies'
  | 'actes'
  | 'titre'
  | 'titreDates';
export type OrdonnanceProblem =
  | 'scan'
  | 'matricule'
  | 'required'
  | 'future'
  | 'prescriberCode'
  | 'accidentRequired'
  | 'accidentNumber'
  | 'pathologies'
  | 'pathologiesMax'
  | 'actes'
  | 'titre'
  | 'titreDates';
/**
 * The key says where to show the problem, the value which one it is; a field without a problem has
 * no key.
 */
export type OrdonnanceErrors = Partial<Record<OrdonnanceField, OrdonnanceProblem>>;

type Checked = Pick<
  OrdonnanceRecord,
  'source' | 'scanFileId' | 'date' | 'prescriberCode' | 'accident' | 'type' | 'pathologies' | 'actes'
>;

/** What keeps a prescription from being sent to the CNS, by field. */
export function validateCnsOrdonnance(
  ordonnance: Checked,
  matricule: string,
  today: string,
  config: HealthNetConfig,
): OrdonnanceErrors {
  const { source, scanFileId, date, accident, type, pathologies } = ordonnance;
  // `date!` holds because a missing date has already given "required" on the left of the `||`. The
  // day of today is allowed.
  return found({
    scan: source === 'cns' && !scanFileId && 'scan',
    patient: !isMatricule(matricule) && 'matricule',
    date: (!date && 'required') || (date! > today && 'future'),
    prescriber: !validatePrescriberCode(ordonnance.prescriberCode).isValid && 'prescriberCode',
    accident:
      !!accident &&
      ((!accident.number && !accident.date && 'accidentRequired') ||
        (!!accident.number && !isAccidentNumber(accident.number) && 'accidentNumber')),
    type: !type && 'required',
    pathologies:
      (!pathologies.length && 'pathologies') ||
      (pathologies.length > config.maxPathologies && 'pathologiesMax'),
    actes: !hasActs(ordonnance) && 'actes',
  });
}

/** A title that the patient has already, as it is typed in. */
export interface TitreEntry {
  titre: string;
  titreBy: 'patient' | 'other';
  validFrom: string;
  validTo: string;
  taux: number;
}

/**
 * Unlike the check for a request, this one asks for no scan, matricule, type or pathologies.
 */
export function validateTitre(
  ordonnance: Pick<OrdonnanceRecord, 'date' | 'prescriberCode' | 'actes'>,
  { titre, validFrom, validTo }: Pick<TitreEntry, 'titre' | 'validFrom' | 'validTo'>,
  today: string,
): OrdonnanceErrors {
  const { date } = ordonnance;
  // Spaces are ignored, so "DIE 20240101 12AB" passes; small letters don't.
  return found({
    titre: !/^DIE\d{8}[\dA-Z]{4}$/.test(titre.replace(/\s/g, '')) && 'titre',
    titreDates: (!validTo || (!!validFrom && validTo < validFrom)) && 'titreDates',
    prescriber: !/^\d{8}$/.test(ordonnance.prescriberCode) && 'prescriberCode',
    date: (!date && 'required') || (date! > today && 'future'),
    actes: !hasActs(ordonnance) && 'actes',
  });
}

/** Whether the CNS can know a person by this number. One that was made up for a card doesn't count. */
export function isMatricule(matricule: string): boolean {
  // Separators don't matter, as only the digits are counted and compared.
  const digits = matricule.replace(/\D/g, '');
  return digits.length === 13 && !isGeneratedMatricule(digits) && !isPlaceholder(digits);
}

/**
 * An act listed with a count of 0 doesn't count as prescribed.
 */
const hasActs = ({ actes }: Pick<OrdonnanceRecord, 'actes'>) => actes.some(({ count }) => count > 0);

/**
 * Drops the fields whose checks gave false, so that callers can go by the keys alone.
 */
const found = (problems: Record<string, OrdonnanceProblem | false>): OrdonnanceErrors =>
  Object.fromEntries(Object.entries(problems).filter(([, problem]) => problem));
