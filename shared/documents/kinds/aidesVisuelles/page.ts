/*
 * Draws the prescription on one sheet from the JSON in `data`: glasses on the left, 107 mm wide,
 * contact lenses beside them, 84 mm wide. Small helpers look each value up by its path and return
 * cells, which `cellRow` places from a left and top position. The two blocks share their row
 * heights, so moving a row in one puts it out of line with the other.
 */
import { recordKinds } from '../../../records/kinds.ts';
import type { LayoutRow } from '../../pages/columns.ts';
import { bold, type Cell, cellRow, prescriptionPage, tick } from '../../pages/prescription-cells.ts';
import { objectOf, valueAt } from '../../pages/values.ts';
import type { layout } from './layout.ts';

/** The prescription of glasses and contact lenses. */
export const { render, tooLong } = prescriptionPage((row: LayoutRow<typeof layout>) => {
  const data = objectOf(row.data);
  const textAt = (path: string) => String(valueAt(data, path) ?? '');
  // The path serves twice, to find the value and to name the cell's field. A missing value still
  // prints the text around it, as in "VD =  mm".
  const of = (width: number, field: string, before = '', after = '') =>
    [width, before + textAt(field) + after, { field }] as const;
  // Only a stored `true` ticks the box; a text or a 1 does not.
  const ticked = (width: number, name: string, label: string) =>
    [width, tick(valueAt(data, `lunettes.${name}`) === true, label)] as const;
  const columns = Object.entries({ sphere: 'Sphère', cylindre: 'Cylindre', axe: 'Axe', prisme: 'Prisme' });
  const eyes = ['od', 'og'];

  // Each row fills 107 mm, for example 13 + 10 + 4 × 21. The near values start at 113.5 + 14 =
  // 127.5 and end at 141.5, where the addition begins.
  const glasses: Cell[] = [
    ...cellRow([0, 92.5], [107, 'Lunettes', bold]),
    ...cellRow(
      [0, 99.5],
      of(53.5, 'lunettes.montures', '01\u00a0\u00a0\u00a0Montures : '),
      of(53.5, 'lunettes.verres', 'Verres : '),
    ),
    ...cellRow(
      [0, 106.5],
      of(23, 'lunettes.vd', 'VD = ', ' mm'),
      ...columns.map(([, label]) => [21, label] as const),
    ),
    ...Object.entries({ deLoin: 'De loin', dePres: 'De près' }).flatMap(([vision, label], pair) => [
      ...cellRow([0, 113.5 + 14 * pair, 14], [13, label]),
      ...eyes.flatMap((eye, at) =>
        cellRow(
          [13, 113.5 + 14 * pair + 7 * at],
          [10, eye.toUpperCase()],
          ...columns.map(([name]) => of(21, `lunettes.${vision}.${eye}.${name}`)),
        ),
      ),
    ]),
    ...cellRow([0, 141.5], of(107, 'lunettes.additionDePres', 'Addition de près : ')),
    ...cellRow(
      [0, 148.5],
      ticked(36, 'foyerVariable', 'Foyer variable'),
      ticked(36, 'bifocal', 'Bifocal'),
      ticked(35, 'combine', 'Combiné'),
    ),
    ...cellRow(
      [0, 155.5],
      ticked(36, 'teinte', 'Teinte'),
      of(71, 'lunettes.indicationMedicale', 'Indication médicale : '),
    ),
  ];
  // Leaves out the prism, which must therefore stay last in `columns`. Three columns of 20 and the
  // first of 24 make 84.
  const lensColumns = columns.slice(0, 3);
  const reserved = 'Réservé à la Caisse de maladie / Visa Contrôle médical de la sécurité sociale';
  const lenses: Cell[] = [
    ...cellRow([107, 92.5], [84, 'Lentilles de contact', bold]),
    ...cellRow([107, 99.5], [84, 'Réfraction', bold]),
    ...cellRow(
      [107, 106.5],
      of(24, 'lentilles.vd', 'VD = ', ' mm'),
      ...lensColumns.map(([, label]) => [20, label] as const),
    ),
    ...eyes.flatMap((eye, at) =>
      cellRow(
        [107, 113.5 + 14 * at, 14],
        [24, eye.toUpperCase()],
        ...lensColumns.map(([name]) => of(20, `lentilles.${eye}.${name}`)),
      ),
    ),
    ...cellRow([107, 141.5, 14], of(84, 'lentilles.indicationMedicale', 'Indication médicale : ')),
    ...cellRow([107, 202, 44.5], [84, reserved, { size: 7, look: { lines: 'trbl' } }]),
  ];
  // The row's own date comes before the one in `data`. Accident details print only while
  // `isAccident` is true, so a number left behind after it is unticked stays off the page.
  return {
    formCode: recordKinds.aidesVisuelles.formCode,
    title: 'Aides visuelles',
    created_at: row.created_at ?? textAt('createdAt'),
    valid_until: row.date_expiration,
    remarques: textAt('remarque'),
    remarksField: 'remarque',
    ...(data.isAccident === true && {
      incident_number: textAt('accidentNumber'),
      incident_date: textAt('accidentDate'),
    }),
    pages: [[...glasses, ...lenses]],
  };
});
