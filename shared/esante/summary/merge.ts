import { asArray, asObject } from '../../json.ts';
import { fold } from '../../text.ts';
import { type SummaryForm, type SummaryRow, type SummarySection, summarySections } from './fields.ts';

/** An allergy, a treatment, a named vaccine: what stands in a numbered line, or among the further ones. */
interface Line {
  /** By the names that the further lines have. */
  texts: Record<string, unknown>;
  /** Which box of the line is ticked. */
  ticked: number;
  /** Only such numbered lines may hold it. */
  label: SummaryRow['label'];
}

/**
 * Two cards of one person may each bring a summary. Returns what they say together, the latest first: nobody may miss an
 * allergy that stands in the other one.
 */
export function mergeSummaries(forms: readonly SummaryForm[]): SummaryForm {
  const [latest = {}, ...earlier] = forms;
  if (!earlier.length) return latest;
  const merged: SummaryForm = Object.assign({}, ...forms.toReversed());
  for (const section of summarySections) {
    const numbered = numberedLines(section);
    for (const row of section.rows) {
      const source = numbered.includes(row) ? latest : forms.find((form) => !isEmpty(form, row));
      for (const name of namesOf(row)) merged[name] = (source ?? latest)[name] ?? '';
    }
    if (!section.extra) continue;
    merged[section.extra.name] = asArray(latest[section.extra.name]);
    for (const line of earlier.flatMap((form) => linesOf(form, section))) add(merged, section, line);
  }
  return merged;
}

/**
 * Two people may write an allergy each into the same free line of one summary, and both must stay. Moves those of an
 * edit that came later into the next free lines. Returns the stored form with them, and what else was edited.
 */
export function keepNewLines(
  stored: SummaryForm,
  { edit, start }: { edit: SummaryForm; start: SummaryForm },
): { stored: SummaryForm; edit: SummaryForm } {
  const result = { stored: { ...stored }, edit: { ...edit } };
  for (const section of summarySections) {
    for (const row of numberedLines(section)) {
      const names = namesOf(row);
      const differs = (name: string) => {
        const [mine, theirs] = [textOf(edit[name]), textOf(result.stored[name])];
        return mine && theirs && mine !== theirs;
      };
      if (names.some((name) => textOf(start[name])) || !partsOf(row).typed.some(differs)) continue;
      const [line] = linesOf(Object.fromEntries(names.map((each) => [each, edit[each]])), section);
      if (line) add(result.stored, section, line);
      for (const each of names) delete result.edit[each];
    }
  }
  return result;
}

const numberedLines = ({ rows, extra }: SummarySection): SummaryRow[] =>
  extra ? rows.filter(({ fields }) => fields[0]!.name) : [];
const namesOf = ({ fields }: SummaryRow): string[] =>
  fields.flatMap(({ name, choice }) => name ?? choice ?? []);
const textOf = (value: unknown): string => fold(String(value ?? '')).trim();
const isEmpty = (form: SummaryForm, row: SummaryRow) => !namesOf(row).some((name) => textOf(form[name]));
const partsOf = ({ fields }: SummaryRow) => ({
  typed: fields.flatMap(({ name }) => name ?? []),
  boxes: fields.flatMap(({ id, choice, label }) => (choice ? { id: String(id), choice, label } : [])),
});

/** Without the number of a treatment's problem, which counts those of its own summary. */
function linesOf(form: SummaryForm, section: SummarySection): Line[] {
  const rows = numberedLines(section);
  const inRows = rows.map((row): Line => {
    const { typed, boxes } = partsOf(row);
    return {
      texts: Object.fromEntries(section.extra!.fields.map(({ name }, at) => [name, form[typed[at]!]])),
      ticked: boxes.findIndex(({ id, choice }) => String(form[choice]) === id),
      label: row.label,
    };
  });
  const further = asArray(form[section.extra!.name]).map(
    (line): Line => ({ texts: asObject(line), ticked: -1, label: rows.at(-1)!.label }),
  );
  return [...inRows, ...further]
    .map(({ texts: { problemNumber, ...texts }, ...line }) => ({ ...line, texts }))
    .filter(({ texts }) => Object.values(texts).some(textOf));
}

/** A line is added whole: single fields would join one allergy's symptoms to the other. */
function add(form: SummaryForm, section: SummarySection, line: Line): void {
  const { texts } = line;
  const isThere = linesOf(form, section).some((known) =>
    Object.entries(texts).every(
      ([name, text]) => !textOf(text) || textOf(text) === textOf(known.texts[name]),
    ),
  );
  if (isThere) return;

  const rows = numberedLines(section);
  const free = rows.find((row) => row.label === line.label && isEmpty(form, row));
  const { typed, boxes } = partsOf(free ?? rows.at(-1)!);
  const box = boxes[line.ticked];
  const { name: list, fields } = section.extra!;
  if (free) {
    for (const [at, { name }] of fields.entries()) form[typed[at]!] = texts[name] ?? '';
    if (box) form[box.choice] = box.id;
  } else {
    const recall = [box?.label.french, texts.recall].filter(Boolean).join(' · ');
    form[list] = [...asArray(form[list]), box ? { ...texts, recall } : texts];
  }
}
