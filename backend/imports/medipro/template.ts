/*
 * Fills the marked fields of a text with values from the record's row, its patient and the user
 * who wrote it. One pattern finds the fields both for filling and for asking whether some are
 * still there. A field name without a known value becomes empty text, so no marker is left after
 * filling.
 */
import { importDay, printed, textOrRtf, valueText } from '#shared/imports/values.ts';
import type { StagedRow } from '../staged-rows.ts';

export interface TemplateContext {
  patient: StagedRow;
  /** The user who wrote the record. */
  owner: StagedRow | undefined;
}

/** "<<pat_nom>>", "«pat_nom»" or "[pat_nom]": how MediPro marks what it fills in when it prints. A guess. */
const FIELD = /(?:<<|«|\[)\s*((?:gen|pat|med2?|champ)_\w+)\s*(?:>>|»|\])/gi;

/**
 * The pattern is global; search ignores its lastIndex, where test would carry it over from call to
 * call.
 */
export const isUnfilled = (text: string): boolean => text.search(FIELD) >= 0;

/** Writes what MediPro would have printed into a text's fields. */
export const fillTemplate = (text: string, row: StagedRow, context: TemplateContext): string =>
  text.replace(FIELD, (_, name: string) => valueOfField(name.toLowerCase(), row, context));

function valueOfField(name: string, row: StagedRow, { patient, owner }: TemplateContext): string {
  const [, number] = /^champ_(\d+)$/.exec(name) ?? [];
  // Numbered fields are eight ahead of their columns: "champ_12" takes texte_var_4.
  if (number) return textOrRtf(row[`texte_var_${Number(number) - 8}`]);
  const join = (...columns: string[]) =>
    columns
      .map((column) => valueText(patient[column]))
      .filter(Boolean)
      .join(' ');
  const values: Record<string, () => string> = {
    gen_datelong: () => longDay(importDay(row.date_creation) ?? importDay(row.date_document)),
    pat_adresse_1: () => join('Numero', 'adresse'),
    pat_adresse_2: () => join('CP', 'Ville'),
    pat_datenaiss: () => printed(patient.date_naissance),
    pat_genre: () => join('genre'),
    pat_nom: () => join('Nom'),
    pat_prenom: () => join('Prenom'),
    pat_matricule: () => join('matricule'),
    med_username: () => valueText(owner?.username),
    med_nom: () => valueText(owner?.lastname),
    med_prenom: () => valueText(owner?.firstname),
  };
  // "med2_nom" gets the same owner's name as "med_nom".
  return values[name.replace(/^med2_/, 'med_')]?.() ?? '';
}

/**
 * Noon in UTC, also printed in UTC, keeps the day whatever the server's time zone.
 */
const longDay = (day: string | null): string =>
  day
    ? new Date(`${day}T12:00:00Z`).toLocaleDateString('fr', {
        dateStyle: 'long',
        timeZone: 'UTC',
      })
    : '';
