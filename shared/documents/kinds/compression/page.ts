/*
 * Prints a compression prescription as rows of cells, with two garments on the first page and up
 * to four on each later one. The row goes through `garmentLinesOf`, so both stored layouts print
 * alike. Each page gets its share of garment blocks on the left and an empty deliveries table to
 * the right of them; the diagnosis and the dates stand on the first page only. All positions are
 * fixed numbers that build on one another, so a changed row height has to be carried through to
 * the rows below it.
 */
import { recordKinds } from '../../../records/kinds.ts';
import type { Text } from '../../../screen-text.ts';
import type { LayoutRow } from '../../pages/columns.ts';
import {
  bold,
  type Cell,
  cellRow,
  headOf,
  prescriptionPage,
  twoDigits,
} from '../../pages/prescription-cells.ts';
import { actsTop } from '../../pages/prescription-form.ts';
import { dateText } from '../../pages/values.ts';
import { countPages } from '../../print.ts';
import { type GarmentLine, garmentLinesOf, garmentModels, hasSide, knits, sides } from './garments.ts';
import type { layout } from './layout.ts';

/**
 * The last row of a garment block starts 45 below its top and is 14 high, so a pitch of 59 sets
 * the blocks edge to edge. A row added to `garmentLineBlock` needs a larger pitch.
 */
const [ON_FIRST, ON_NEXT, PITCH] = [2, 4, 59];

/** The prescription of compression garments. */
export const { render, tooLong } = prescriptionPage((row: LayoutRow<typeof layout>) => {
  // A line with neither model nor label isn't printed. The filter runs before the pages are
  // counted, so such lines take no room.
  const garments = garmentLinesOf(row).filter(({ model, codeLibelle }) => model || codeLibelle);
  const dated = (top: number, label: string, day: string | null) =>
    cellRow([0, top], [100, `${label} : `], [40, dateText(day)]);
  // The diagnosis takes 14 from 92.5, then two dates take 7 each from 106.5 and 113.5, which is
  // why the garments start at 120.5.
  const head = [
    ...cellRow(
      [0, 92.5, 14],
      [140, `Diagnostic médical : ${row.diagnostic_medical ?? ''}`, { field: 'diagnosticMedical' }],
    ),
    ...dated(106.5, 'Date de l’intervention chirurgicale', row.date_intervention_chirurgicale),
    ...dated(113.5, 'Date de début de la prise en charge du drainage lymphatique', row.date_lymphatique),
  ];
  const pages = Array.from({ length: countPages(garments.length, ON_FIRST, ON_NEXT) }, (_, page) => {
    // Page 0 takes garments 0 and 1, page 1 takes 2 to 5, page 2 takes 6 to 9. The numbering runs
    // on through `first + at`.
    const [first, top] = page ? [ON_FIRST + ON_NEXT * (page - 1), actsTop(page)] : [0, 120.5];
    return [
      ...(page ? [] : head),
      ...garmentDeliveriesTable(actsTop(page), page),
      ...garments
        .slice(first, ON_FIRST + ON_NEXT * page)
        .flatMap((line, at) => garmentLineBlock(top + PITCH * at, first + at, line)),
    ];
  });
  const title = 'Vêtements de compression et de contention';
  return { ...headOf(row), formCode: recordKinds.compression.formCode, title, pages };
});

/**
 * An unknown code prints as nothing here; `garmentLinesOf` has already put it into the label.
 */
const nameOf = (options: readonly { value: string; label: Text }[], stored: unknown) =>
  options.find(({ value }) => value === stored)?.label.french ?? '';

function garmentLineBlock(top: number, index: number, line: GarmentLine): Cell[] {
  // An empty value leaves just the label, without a stray unit: degree "20" prints "20 mmHg" after
  // the colon, an empty one nothing. The cell also carries the path of its form field, such as
  // `lines.0.degre`.
  const of = (width: number, label: string, name: string, unit = '') =>
    [
      width,
      `${label} : ${line[name] ? `${line[name]}${unit}` : ''}`,
      { field: `lines.${index}.${name}` },
    ] as const;
  // The name is checked first because `hasSide` is also false for an unknown model, and only head
  // and trunk may print "sans objet".
  const isSideless = nameOf(garmentModels, line.model) && !hasSide(line.model);
  const side = isSideless ? 'sans objet' : nameOf(sides, line.side);
  return [
    ...cellRow([0, top], [140, 'Partie du corps et modèle de la fourniture', bold]),
    ...cellRow(
      [0, top + 7],
      [6, twoDigits(index)],
      [134, `Prescription : ${nameOf(garmentModels, line.model)}`],
    ),
    ...cellRow([0, top + 14], [140, `Partie latérale du corps concernée : ${side}`]),
    ...cellRow(
      [0, top + 21],
      of(22, 'Nombre', 'nombre'),
      [48, `Type de tricotage : ${nameOf(knits, line.tricotage)}`],
      of(70, 'Degré minimal de compression', 'degre', ' mmHg'),
    ),
    ...cellRow([0, top + 28, 10], of(140, 'Code et libellé', 'codeLibelle')),
    ...cellRow(
      [0, top + 38],
      of(70, 'Durée du traitement (en semaines)', 'dureeSemaines'),
      of(70, 'Durée de mise en place (en heures)', 'dureeHeures'),
    ),
    ...cellRow([0, top + 45, 14], of(140, 'Motivation', 'motivation')),
  ];
}

/** For the supplier to fill in. */
function garmentDeliveriesTable(top: number, page: number): Cell[] {
  // The column numbers run on from page to page: 1 to 3 on the first, 4 to 6 on the second.
  const rows = [
    ['Date', 'P.ord.', ...[1, 2, 3].map((column) => String(3 * page + column))],
    ...[1, 2, 3, 4].map((delivery) => ['', `Dél.${delivery}`]),
  ];
  // The delivery rows hold only two texts, so their last three cells fall back to empty ones to
  // write in.
  return rows.flatMap((texts, at) =>
    cellRow(
      [140, top + 7 * at],
      ...[17, 10, 8, 8, 8].map((width, column) => [width, texts[column] ?? '', { size: 8 }] as const),
    ),
  );
}
