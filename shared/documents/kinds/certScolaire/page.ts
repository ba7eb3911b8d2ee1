/*
 * Prints the school certificate in French and German on one sheet and names the columns whose text
 * is too long. `render` puts the doctor, the patient, the incapacities, the consultation and the
 * signature in order, then shrinks and moves the finished sheet if the context asks for another
 * placement. The texts are measured and printed with the same `rooms`. Sections without data keep
 * their headings and empty blanks, while some lines appear only when their flag is set.
 */
import { box } from '../../form-page.ts';
import { type Html, html, type Printable } from '../../html.ts';
import type { LayoutRow } from '../../pages/columns.ts';
import type { PageContext } from '../../pages/context.ts';
import {
  blank,
  check,
  columnsTooLong,
  entry,
  formRow,
  formSheet,
  formTitle,
  section,
  signing,
} from '../../pages/plain-form.ts';
import { dateText, formalName, patientIdentifier } from '../../pages/values.ts';
import { doctorName } from '../../people.ts';
import { fittedRichText } from '../../rich-text.ts';
import { layout } from './layout.ts';

type Row = LayoutRow<typeof layout>;

/**
 * The keys are column names: `columnsTooLong` looks them up, and the printing code below uses the
 * same entries.
 */
const rooms = {
  other: { width: 170, lines: 2 },
  consultation_from_hour: { width: 16 },
  consultation_to_hour: { width: 16 },
};

export const tooLong = (row: Row): string[] => columnsTooLong(layout, row, rooms);

/** The school certificate, in French and German. */
export function render(row: Row, context: PageContext): Html[] {
  const { patient, doctor, placement = 'default' } = context;
  // The label comes with the number, because what identifies the patient can differ.
  const [identifier, number] = patientIdentifier(patient);
  const details = doctor.details?.trim();
  const sheet = formSheet([
    html`<p><b>${doctorName(doctor)}</b></p>`,
    details && fittedRichText(details, { width: 180, height: 75, size: 10, smallest: 5, pitch: 1.2 }),
    html`<div style="height:8mm"></div>`,
    formTitle('Certificat médical', 'Ärztliche Bescheinigung'),
    formRow(entry('Nom / Name', formalName(patient), { width: 140 })),
    formRow(entry(identifier, number, { width: 140 })),
    !patient.no_matricule &&
      formRow(entry('Né(e) le / Geboren am', dateText(patient.birth_date), { width: 140 })),
    incapacity(row),
    consultation(row),
    signing(`Date / Datum : ${dateText(row.created_at)}`, context),
  ]);
  // At 0.705 the page of 210 by 297 measures about 148 by 209. Centred, it leaves (210 − 148) / 2
  // = 31 mm on the left. Sideways, the turn about the top left corner lifts it above the sheet,
  // and the shift of 148 mm brings it back. The default has no transform and returns the sheet
  // unwrapped.
  const transform = transforms[placement];
  return [
    transform
      ? box([0, 0, 210, 297], { style: `transform:${transform};transform-origin:0 0` }, sheet)
      : sheet,
  ];
}

/** The other placements shrink the page to A5: for a sheet in the middle of the tray, upright or across. */
const transforms = {
  default: null,
  center: 'translateX(31mm) scale(0.705)',
  sideways: 'translateY(148mm) rotate(-90deg) scale(0.705)',
};

const both = (french: string, german: string) => html`${french} / <i>${german}</i>`;

function incapacity(row: Row): Printable {
  const other = row.other?.trim();
  // The fourth element marks the lines that are left out unless set. The first three stay on the
  // paper with an empty box.
  const kinds: [isSet: number, french: string, german: string, onlyIfSet?: true][] = [
    [row.is_incap_work, 'de travailler', 'zu arbeiten'],
    [row.is_incap_school, 'de fréquenter l’école', 'die Schule zu besuchen'],
    [row.is_incap_sport, 'de faire du sport', 'Sport zu treiben'],
    [row.is_incap_creche, 'de fréquenter la crèche', 'die Kinderkrippe zu besuchen', true],
    [row.is_incap_precoce, 'de fréquenter l’éducation précoce', 'die Früherziehung zu besuchen', true],
    [row.is_incap_maison_relais, 'de fréquenter la maison relais', 'die Maison Relais zu besuchen', true],
  ];
  // The free text counts as one more incapacity. Sport alone gives 1, which isn't above the 1
  // allowed for sport below, so going out isn't forbidden; work and sport give 2, and it is,
  // unless the row permits it.
  const incapacities = kinds.filter(([isSet]) => isSet).length + (other ? 1 : 0);
  const hasPeriod = incapacities > 0;
  // Somebody who may only do no sport isn't kept at home.
  const staysIn = !row.sortie_autorisee && incapacities > (row.is_incap_sport ? 1 : 0);
  // Dates stored in a row without any incapacity are not printed.
  const day = (stored: string | null) => blank(hasPeriod ? dateText(stored) : '', { width: 26 });
  // Names and flags are matched by position, so both calls must pass illness, accident and
  // extension in this order.
  const reasons = (lead: string, ...names: string[]) => {
    const set = names.filter(
      (_, at) => [row.reason_maladie, row.reason_accident, row.reason_prolongation][at],
    );
    // Illness and extension together print "pour cause de maladie / de prolongation". Without a
    // reason the result is `false`, not a lead with nothing after it.
    return set.length > 0 && `${lead} ${set.join(' / ')}`;
  };
  return [
    section('Est dans l’incapacité / Ist nicht in der Lage'),
    kinds.map(
      ([isSet, french, german, onlyIfSet]) =>
        (!!isSet || !onlyIfSet) && formRow(check(isSet, both(french, german))),
    ),
    other && formRow(check(true), blank(other, rooms.other)),
    formRow(both('du', 'vom'), day(row.from_date), both('au', 'bis'), day(row.to_date)),
    html`<p>${reasons('pour cause', 'de maladie', "d'accident", 'de prolongation')}</p>`,
    html`<p><i>${reasons('wegen', 'Krankheit', 'Unfall', 'Verlängerung')}</i></p>`,
    hasPeriod && !!row.sortie_autorisee && html`<p>${both('Sortie autorisée', 'Ausgang erlaubt')}</p>`,
    staysIn && html`<p>${both('Sortie interdite', 'Ausgang nicht erlaubt')}</p>`,
  ];
}

function consultation(row: Row): Printable {
  const day = dateText(row.consultation_date);
  // The hours depend on the date: without one they stay blank, even if the row has them.
  const hour = (column: 'consultation_from_hour' | 'consultation_to_hour') =>
    blank(day && row[column], rooms[column]);
  return [
    section('Consultation / Sprechstunde'),
    formRow(check(day, both('S’est présenté(e) à ma consultation', 'War in meiner Sprechstunde'))),
    formRow(
      both('le', 'am'),
      blank(day, { width: 26 }),
      both('de', 'von'),
      hour('consultation_from_hour'),
      both('à', 'bis'),
      hour('consultation_to_hour'),
    ),
  ];
}
