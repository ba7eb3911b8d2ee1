/*
 * Names the kinds of agreement and works out which checkboxes a signer has confirmed. The
 * checkboxes come from a document's JSON config, the ticks from a map by checkbox id; together
 * they decide whether everything needed is ticked and give the record to store. Reading goes the
 * other way: a stored value of several shapes is brought back to that same record, with the
 * current checkboxes filling in where it has no usable details.
 */
import { parseJson } from '../json.ts';

export const UNAVAILABLE_TEXT = 'Non disponible';
/** How far a document must be scrolled before it can be signed, in percent. */
export const MIN_SCROLL_PERCENTAGE = 95;
export const MIN_DPA_READING_SECONDS = 30;

export const agendaAgreementTypes = ['agenda', 'agenda-dpa'] as const;
/**
 * At least one character must follow the hyphen, so a bare "addendum-" is none.
 */
export const isAddendum = (type: string): boolean => /^addendum-./i.test(type);
export const isAgendaAgreement = (type: string): boolean =>
  agendaAgreementTypes.some((each) => each === type);
export const isUserAgreement = (type: string): boolean =>
  ['full', 'zuv', 'ocr'].includes(type) || isAddendum(type);

const displayNames = new Map([
  ['full', 'Folvane Patient'],
  ['zuv', 'Corvantide'],
  ['ocr', 'Accord de traitement OCR'],
  ['dpa', 'DPA – Sauvegarde à distance'],
  ['agenda', 'Conditions du service « Agenda en ligne »'],
  ['agenda-dpa', 'Accord de traitement des données (art. 28 RGPD) – Agenda en ligne'],
]);

export function agreementTypeDisplayName(type: string | null | undefined): string {
  const name = type?.trim();
  if (!name) return UNAVAILABLE_TEXT;
  // The lookup ignores case, so " ZUV " gives "Corvantide". An unknown type is shown as it came,
  // only trimmed.
  return displayNames.get(name.toLowerCase()) ?? (isAddendum(name) ? `Avenant (${name})` : name);
}

export interface AgreementCheckbox {
  id: string;
  /** HTML. */
  label: string;
  /**
   * Left out means required; only an explicit false makes the box optional.
   */
  required?: boolean;
  enableAfterScroll?: boolean;
  dependsOn?: string;
  section?: string;
}

export type Checked = Record<string, boolean>;
export interface Confirmations {
  checked: Checked;
  details: { id: string; label: string; checked: boolean }[];
}

/** Returns the checkboxes of a `document_config`. A document without any can't be signed. */
export function checkboxesOf(config: string | null): AgreementCheckbox[] {
  // Object() turns null into an empty object, which can be destructured without throwing.
  const { checkboxes } = Object(parseJson(config));
  return Array.isArray(checkboxes) ? checkboxes : [];
}

/**
 * The length check matters because every() is true for an empty list.
 */
export const areAllConfirmed = (checkboxes: readonly AgreementCheckbox[], checked: Checked): boolean =>
  checkboxes.length > 0 && checkboxes.every(({ id, required }) => required === false || checked[id] === true);

/**
 * Ids in `checked` without a checkbox are dropped, and a box without a tick is stored as false.
 */
export function confirmationsOf(checkboxes: readonly AgreementCheckbox[], checked: Checked): Confirmations {
  const details = checkboxes.map(({ id, label }) => ({ id, label, checked: checked[id] === true }));
  return { checked: Object.fromEntries(details.map((detail) => [detail.id, detail.checked])), details };
}

/** Reads stored confirmations in any of the forms that earlier versions wrote. */
export function readConfirmations(stored: unknown, checkboxes: readonly AgreementCheckbox[]): Confirmations {
  if (typeof stored === 'string') return readConfirmations(parseJson(stored), checkboxes);
  const value = Object(stored);
  // Without `details`, the value itself is the map of ticks.
  const checked = checkedMapOf(value.details ? value.checked : value);
  // With ??, an entry's own false wins over the map, which is asked only if the entry has neither
  // field.
  const details = entriesWithId(value.details).map((detail) => ({
    id: detail.id,
    label: detail.label ?? '',
    checked: Boolean(detail.checked ?? detail.value ?? checked[detail.id]),
  }));
  return details.length ? { checked, details } : confirmationsOf(checkboxes, checked);
}

const entriesWithId = (
  list: unknown,
): { id: string; label?: string; checked?: unknown; value?: unknown }[] =>
  Array.isArray(list) ? list.filter((entry) => typeof entry?.id === 'string') : [];

/**
 * Takes [{ id: 'a', value: true }], { a: { checked: true } } and { a: true }, and gives { a: true
 * } for each.
 */
const checkedMapOf = (value: unknown): Checked =>
  Object.fromEntries(
    Array.isArray(value)
      ? entriesWithId(value).map((entry) => [entry.id, Boolean(entry.checked ?? entry.value)])
      : Object.entries(Object(value)).map(([id, entry]) => [id, Boolean(Object(entry).checked ?? entry)]),
  );
