/*
 * Builds the `Field` and `Format` objects and the labels that forms are put together from.
 * `ofType` fixes a type and gives back a builder for it, while `issued`, `expiry` and `measured`
 * carry functions that take a `FormContext`. Those functions are only stored here and run when
 * `emptyState` or `readFields` fills a state, so the day, expiry and measures come from the
 * context of that moment, not from when the module was loaded.
 */
import { type DayMeaning, localDay } from '../../dates.ts';
import type { LatestMeasures } from '../../records/measures.ts';
import { type Text, text } from '../../screen-text.ts';
import { dayOf } from '../pages/values.ts';
import type { PrintedPatient } from '../people.ts';
import type { Field, Format, FormContext } from './form-def.ts';

type Options = Omit<Field, 'name' | 'type' | 'label'>;

/**
 * The options are spread last, but their type leaves out name, type and label, so they can't
 * replace these three.
 */
const ofType =
  (type: Field['type']) =>
  (name: string, label: Text, options?: Options): Field => ({ name, type, label, ...options });

/**
 * Narrower than what `ofType` returns, so that no day is built here without `means`.
 */
export const day: (name: string, label: Text, options: Options & { means: DayMeaning }) => Field =
  ofType('day');
export const line = ofType('text');
export const area = ofType('area');
export const flag = ofType('flag');
export const choice = ofType('choice');
export const select = ofType('select');
export const choices = ofType('choices');
export const icd10 = ofType('icd10');

/**
 * Matches "8" and "120", but not "1000" or "2,5". `misformatted` skips a blank text, so a format
 * doesn't make a field required.
 */
export const wholeNumber: Format = {
  accepts: /^\d{1,3}$/,
  message: text('recordForms.wholeNumber', 'Un nombre entier, comme 8'),
};

/** A number, which may have decimals or be a range. */
export const amount: Format = {
  accepts: /^\d+([.,]\d+)?(\s?-\s?\d+([.,]\d+)?)?$/,
  message: text('recordForms.amount', 'Un nombre ou une fourchette, comme 2 ou 1-2'),
};

export const today = ({ now }: FormContext): string => localDay(now);

/** The date that the document bears. The CNS certificates call it `date`. */
export const issued = (name = 'createdAt', options?: Options): Field => ({
  name,
  type: 'issued',
  means: 'lastOrSoon',
  label: text('recordForms.issued', 'Date du certificat'),
  sentAs: 'createdAt',
  initial: today,
  isFresh: true,
  isRequired: true,
  ...options,
});

/** A copy expires anew, and an edit keeps what is stored, even none. */
export const expiry = day('dateExpiration', text('editPrescription.expirationDate', 'Date d’expiration'), {
  // `readValue` also falls back to this when the stored day is empty, so an edit can stay without
  // a date only if its context brings no `expiry`.
  initial: (context) => dayOf(context.expiry),
  isFresh: true,
  means: 'next',
  after: 'createdAt',
  isEnd: true,
});

/**
 * The decimals that `toFixed` keeps: a `poi` of 68.46 becomes "68,5". `Number` then drops a
 * closing zero, so 68.0 becomes "68". A missing or zero measure gives the empty text.
 */
const decimals = { tai: 0, poi: 1 };

/** A measure as a form prints it: "172", "68,5". */
export const measureText = (measures: LatestMeasures = {}, measure: keyof LatestMeasures): string =>
  String(Number(measures[measure]?.value.toFixed(decimals[measure])) || '').replace('.', ',');

/** Proposes the latest value of a measure, and marks a copied one. */
export const measured = (
  measure: keyof LatestMeasures,
): Pick<Field, 'measure' | 'isPassing' | 'proposed'> => ({
  measure,
  isPassing: true,
  // Without a measure this is the empty text, not undefined, so the `??` in `emptyState` stops
  // here and doesn't go on to `initial`.
  proposed: ({ measures }) => measureText(measures, measure),
});

export const from = text('recordForms.from', 'Du');
export const until = text('recordForms.until', 'Au (inclus)');
export const fromHour = text('certificatePresenceModal.from', 'De');
export const toHour = text('certificatePresenceModal.to', 'À');
export const hospitalization = text('recordForms.hospitalization', 'Hospitalisation');
export const mayGoOut = text('certificateScolareModal.sortieAutorisee', 'Sortie autorisée');
export const extension = text('certificateScolareModal.prolongation', 'Prolongation');
export const profession = text('recordForms.profession', 'Profession');
export const height = text('recordForms.height', 'Taille (cm)');
export const weight = text('recordForms.weight', 'Poids (kg)');
export const details = text('recordForms.details', 'Précisions');
export const history = text('recordForms.history', 'Antécédents');
export const clinicalExam = text('recordForms.clinicalExam', 'Examen clinique');
export const conclusion = text('recordForms.conclusion', 'Conclusion');
/**
 * `endsTooEarly` puts this on the end field, not on the start. An end on the same day is accepted.
 */
export const endBeforeStart = text('recordForms.endBeforeStart', 'Avant le début');

/** The `note` of a field that the official page has no place for. */
export const notPrinted = () => ({ text: text('recordForms.notPrinted', 'Ne figure pas sur la page') });

/**
 * Either sign is enough: the flag, or an empty matricule where the flag isn't set.
 */
export const noMatricule = ({ no_matricule, matricule }: PrintedPatient): Text | undefined =>
  no_matricule || !matricule
    ? text('recordForms.noMatricule', 'Ce patient n’a pas de matricule : le certificat sera imprimé sans.')
    : undefined;
