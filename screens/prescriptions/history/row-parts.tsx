/*
 * Turns stored prescription rows into what a history row shows beside its lines: short marks, and
 * boxes that pick lines for the composer. ticksOf builds the Tick component for one kind of row
 * from a function that lists its pickable lines; pickableText supplies those for free text. Tick
 * pairs that list with item.lines() by index alone, so both must keep the same order.
 */
import type { TFunction } from 'i18next';
import { dateText } from '#shared/documents/pages/values.ts';
import { joined } from '#shared/documents/people.ts';
import { headOf, type PrescriptionColumns, readMeta } from '#shared/prescriptions/prescription.ts';
import type { Origin } from '#shared/records/aggregate.ts';
import { assignTextLineIds } from '#shared/records/text-lines.ts';
import type { HistoryItem, HistoryRows } from '../../record/history/history-kind.ts';
import { PickBox } from '../composer/pick-box.tsx';
import type { Pickable } from '../composer/selection.ts';
import classes from './history.module.css';

/* What the history rows of medicines, texts, letters and lab tests share. */

export function marksOf(row: PrescriptionColumns & { uploaded_at: string | null }, t: TFunction): string[] {
  const { valid_until, incident_number, incident_date } = headOf(row);
  const accident = joined(', ', incident_number, dateText(incident_date));
  // A condition that fails leaves a falsy value here, which the filter drops, so the marks keep
  // this order without gaps.
  return [
    valid_until && t('prescriptionRow.expires', 'expire le {{day}}', { day: dateText(valid_until) }),
    accident && t('prescriptionRow.accident', 'accident {{accident}}', { accident }),
    readMeta(row.meta).date_unknown === true && t('prescriptionRow.dateUnknown', 'date inconnue'),
    row.uploaded_at && t('prescriptionRow.inPatientApp', 'dans l’application du patient'),
  ].filter((mark): mark is string => !!mark);
}

/**
 * The ids are made from the doctor code and the id of the text: text 12 passes ':12' without an
 * origin, and 'D1:12' if the origin's doctor code is D1.
 */
export const pickableText = (
  { id, list }: { id: number; list: readonly string[] },
  origin: Origin | null,
): Pickable[] =>
  assignTextLineIds(list, `${origin?.doctorCode ?? ''}:${id}`).map((textLine) => ({ textLine }));

/** The check boxes of a kind of row. `linesOf` returns one line for each that the row shows. */
export const ticksOf = <Record,>(
  linesOf: (item: HistoryItem<Record>) => Pickable[],
): HistoryRows<Record>['Tick'] =>
  function Tick({ item, host, line, tabIndex }) {
    const all = linesOf(item);
    const label =
      line === undefined ? joined(' · ', dateText(item.date), item.title) : item.lines()[line]?.text;
    // Without a line the box stands for the whole row, and the first entry shows whether there is
    // anything to pick.
    if (!label?.trim() || !all[line ?? 0]) return null;
    return (
      <PickBox
        className={classes.tick}
        patientId={host.patientId}
        lines={line === undefined ? all : [all[line]!]}
        aria-label={label}
        tabIndex={tabIndex}
      />
    );
  };
