/*
 * Carries the fixed texts of a Praxis card over to the doctor's own types of fixed data. One path
 * gathers a patient's texts by type, the other names those types after the fields that fill them.
 * Both find the type in the same way, so a text and the name above it agree as long as they get
 * the same choices.
 */
import { labelChoice, typeChoice } from '#shared/imports/praxis-choices.ts';
import { joinBlocks } from '#shared/imports/values.ts';
import { type Database, type DoctorData, sql } from '../../core/database.ts';
import { getFixedDataTypes, updateFixedDataTypes } from '../../record/record.ts';
import type { ImportChoices } from '../source.ts';
import type { StagedRow } from '../staged-rows.ts';
import { documentPlainText } from './contents.ts';
import { type FixedField, fixedFields, memoKeys } from './layout.ts';

/**
 * A choice of 0, or one that isn't a number, gives 0, and the field is then left out. Only a
 * missing choice falls back to the layout's type.
 */
const typeOfField = ({ column, typeId }: FixedField, { own }: Pick<ImportChoices, 'own'>): number =>
  Number(own[typeChoice(column)] ?? typeId) || 0;

const labelOfField = ({ column, label }: FixedField, { own }: Pick<ImportChoices, 'own'>): string =>
  String(own[labelChoice(column)] ?? '').trim() || label;

/** The texts of a card by type. */
export function fixedTexts(patient: StagedRow, choices: ImportChoices): Map<number, string> {
  const texts = new Map<number, string>();
  for (const field of fixedFields) {
    const type = typeOfField(field, choices);
    const text = formatKeyValueMemo(documentPlainText(patient[field.column]));
    // Fields may share a type: by default ANTECED and VACCIN both go to 4, so the later text is
    // added on a new line instead of replacing the earlier one.
    if (type && text) texts.set(type, joinBlocks([texts.get(type), text], '\n'));
  }
  return texts;
}

/** Writes "TABAC=on" as "Tabac : oui", and leaves out what says no. Other lines stay as they are. */
export const formatKeyValueMemo = (text: string): string =>
  text
    .split('\n')
    .flatMap((line) => {
      const [, key, written] = /^\s*([A-Z][A-Z0-9_]+)\s*=(.*)$/.exec(line) ?? [];
      if (!key) return line.trim() || [];
      const value = written!.trim();
      if (/^(\/|off|false|non)?$/i.test(value)) return [];
      // Only EXACLI holds several findings: "coeur/|poumons /" becomes "coeur ; poumons".
      const parts =
        key === 'EXACLI' ? value.split('|').map((part) => part.replace(/[/\s]+$/, '').trim()) : [value];
      const said = parts.filter(Boolean).join(' ; ');
      return said ? `${memoKeys[key] ?? key} : ${/^(on|true|oui)$/i.test(said) ? 'oui' : said}` : [];
    })
    .join('\n');

/** How many cards of the export have this text. */
export const countFilled = (staged: Database, { column }: FixedField): number =>
  staged.value<number>`SELECT count(*) FROM own_Patients WHERE ${sql.named(column)} <> ''`!;

/** Names the doctor's types after the texts of Praxis that they receive. */
export function renameFixedDataTypes(staged: Database, choices: ImportChoices, here: DoctorData): void {
  const types = getFixedDataTypes(here.db);
  // A field that is blank on all cards must not lend its name to a type.
  const filled = fixedFields.filter((field) => countFilled(staged, field));
  const named = types.flatMap((type) => {
    const labels = filled.filter((field) => typeOfField(field, choices) === type.id);
    const name = labels.map((field) => labelOfField(field, choices)).join(' / ');
    // A type that is switched off stays off, and one that already has the name isn't written
    // again.
    return name && name !== type.name ? { ...type, name, is_active: type.is_active !== 0 } : [];
  });
  if (named.length) updateFixedDataTypes(here, named);
}
