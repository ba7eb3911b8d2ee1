/*
 * Lays out a prescription of acts as cells placed in millimetres. `pageOf` takes the acts from the
 * row, or the fixed one from the member, cuts them into sheets and hands these to
 * `prescriptionPage`. `actCells` draws one act and `disclaimerCells` the mention, which is
 * repeated on each sheet.
 */
import { type RecordKind, recordKinds } from '../../../records/kinds.ts';
import type { Page } from '../../pages/context.ts';
import {
  type Cell,
  cellRow,
  headOf,
  prescriptionPage,
  tick,
  twoDigits,
} from '../../pages/prescription-cells.ts';
import { actsTop } from '../../pages/prescription-form.ts';
import { type ActKind, type ActMember, actMembers, actsOf, type ParamedicalAct } from './members.ts';

type Row = Parameters<typeof headOf>[0] & { actes?: string | null; disclaimer?: 0 | 1 | null };

/** The page of a prescription of acts. Every sheet repeats the full header. */
export function pageOf(kind: ActKind): Page<Row> {
  const member: ActMember = actMembers[kind];
  const { title, actsPerPage, pitch, formCode = (recordKinds[kind] as RecordKind).formCode! } = member;
  return prescriptionPage((row: Row) => {
    const acts = 'fixed' in member.acts ? [member.acts.fixed] : actsOf(row.actes);
    // No acts still give one blank sheet. Ten acts at nine per sheet give two: the tenth has index
    // 9 but starts again at the top. The index runs on because it forms the printed number and the
    // field path.
    const pages = Array.from({ length: Math.ceil(acts.length / actsPerPage) || 1 }, (_, page) => [
      ...acts
        .slice(page * actsPerPage, (page + 1) * actsPerPage)
        .flatMap((act, at) => actCells(member, act, page * actsPerPage + at, actsTop(0) + pitch * at)),
      ...disclaimerCells(member, row),
    ]);
    return { ...headOf(row), formCode, title, style: 'repeated', pages };
  });
}

/**
 * A fixed act shows a box, ticked only when the column is 1. Otherwise the wording is printed
 * unless the column is 0, so null prints it. The form's `read` follows the same rule.
 */
function disclaimerCells({ disclaimer, acts }: ActMember, row: Row): Cell[] {
  if (!disclaimer) return [];
  if ('fixed' in acts) return cellRow([0, actsTop(0) + 7], [191, tick(row.disclaimer === 1, disclaimer)]);
  return row.disclaimer === 0 ? [] : cellRow([0, 239.5], [191, disclaimer, { look: { lines: 'trb' } }]);
}

const periods: Record<string, string> = { 1: 'par jour', 2: 'par semaine', 3: 'par mois' };
const units: Record<string, string> = { 1: 'jour(s)', 2: 'semaine(s)', 3: 'mois' };

function actCells({ parts }: ActMember, act: ParamedicalAct, index: number, top: number): Cell[] {
  // Ties a cell to its form field by a path such as `actes.0.code`; a missing value leaves the
  // label alone.
  const of = (width: number, label: string, name: keyof ParamedicalAct) =>
    [width, `${label} : ${act[name] ?? ''}`, { field: `actes.${index}.${name}` }] as const;
  const start = [[6, twoDigits(index)], of(25, 'Acte', 'code')] as const;
  if (!parts.length)
    return cellRow([0, top], ...start, of(130, 'Libellé', 'label'), of(30, 'Nombre', 'nombre'));
  // The widths of each row add up to 191, as do those of the label row: 6 + 25 + 160.
  const rows = {
    rhythm: [
      of(38.2, 'Nombre', 'nombre'),
      of(38.2, 'Fréquence', 'frequence'),
      [38.2, periods[act.frequenceIntervalle ?? ''] ?? ''],
      of(38.2, 'Durée', 'duree'),
      [38.2, units[act.dureeIntervalle ?? ''] ?? ''],
    ],
    pathology: [of(31, 'Nombre', 'nombre'), of(40, 'Code pathologie', 'codePathologie'), [120, '']],
    justification: [of(191, 'Justification médicale', 'justification')],
    medicine: [of(114.6, 'Médicament', 'medicament'), of(76.4, 'Dosage', 'dosage')],
  } as const;
  // Rows are 7 mm apart, so a member's `pitch` must be 7 times its parts plus one: two parts need
  // 21.
  return [
    ...cellRow([0, top], ...start, of(160, 'Libellé', 'label')),
    ...parts.flatMap((part, at) => cellRow([0, top + 7 * (at + 1)], ...rows[part])),
  ];
}
