/*
 * Builds the catalogue that the picker shows, from the shared list of laboratory tests, and
 * decides when a text counts as a lab request. Each category takes its names from the shared list
 * and adds a group and a translated title. The name of an analysis is at once its label and the
 * line in the text, so the two sides are matched by that name alone.
 */
import { type LabTestCategory, labTestId, labTests } from '#shared/labs/catalogue.ts';
import { shortNamesOf } from '#shared/reference/analysis-names.ts';
import { fold } from '#shared/text.ts';
import { type Text, text } from '../../data/text.ts';

export const groups = {
  blood: { label: text('analysesPicker.groups.blood', 'Sang'), color: 'pink' },
  chemistry: { label: text('analysesPicker.groups.chemistry', 'Biochimie'), color: 'cyan' },
  hormones: { label: text('analysesPicker.groups.hormones', 'Hormones'), color: 'grape' },
  infections: { label: text('analysesPicker.groups.infections', 'Infections'), color: 'orange' },
};
export type GroupKey = keyof typeof groups;

export interface Entry {
  id: string;
  /** The label, and the line that is written into the prescription. Laboratories read French. */
  textLine: string;
  /**
   * The name and its short names, folded, so that a search finds the entry by either.
   */
  search: string;
}

export interface Category {
  key: string;
  group: GroupKey;
  title: Text;
  entries: Entry[];
}

/** A tick makes a lab request of an empty text or of one that names analyses alone, never of a letter or a remark. */
export const becomesRequest = (lines: readonly string[], isLetter: boolean): boolean =>
  !isLetter && lines.every((line) => !line.trim() || textLines().has(line.trim()));

/**
 * A function, because the catalogue is declared further down: reading it while the module loads
 * would throw. The set is therefore built anew at each call, once for each line that is not blank.
 */
const textLines = () => new Set(catalogue.flatMap(({ entries }) => entries.map(({ textLine }) => textLine)));

/**
 * The id comes from the key and the position in the shared list, so a change of order there gives
 * entries other ids. Dictation names the analyses by these ids.
 */
const category = (key: LabTestCategory, group: GroupKey, title: Text): Category => ({
  ...{ key, group, title },
  entries: labTests[key].map((name, index) => ({
    id: labTestId(key, index),
    textLine: name,
    search: fold(`${name} ${shortNamesOf(name)}`),
  })),
});

/** The analyses that are prescribed most often. */
export const catalogue: readonly Category[] = [
  category('haematology', 'blood', text('analysesPicker.categories.haematology', 'Hématologie')),
  category('coagulation', 'blood', text('analysesPicker.categories.coagulation', 'Coagulation')),
  category('iron', 'blood', text('analysesPicker.categories.iron', 'Fer et vitamines')),
  category('glucose', 'chemistry', text('analysesPicker.categories.glucose', 'Glucides et lipides')),
  category('kidney', 'chemistry', text('analysesPicker.categories.kidney', 'Reins et électrolytes')),
  category('liver', 'chemistry', text('analysesPicker.categories.liver', 'Foie et pancréas')),
  category('heart', 'chemistry', text('analysesPicker.categories.heart', 'Cœur et muscles')),
  category(
    'inflammation',
    'chemistry',
    text('analysesPicker.categories.inflammation', 'Inflammation et immunité'),
  ),
  category('thyroid', 'hormones', text('analysesPicker.categories.thyroid', 'Thyroïde')),
  category(
    'hormones',
    'hormones',
    text('analysesPicker.categories.hormones', 'Autres hormones et marqueurs'),
  ),
  category('serology', 'infections', text('analysesPicker.categories.serology', 'Sérologies')),
  category('microbiology', 'infections', text('analysesPicker.categories.microbiology', 'Microbiologie')),
];
