/*
 * Shows the details of one appointment beside its entry. The grid's listeners pass an entry or
 * null to `describe`, which hides the old details at once and publishes new ones after a delay.
 * The component follows that state and turns the appointment's facts into lines of text.
 */
import { Tooltip } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { timeRangeOf } from '#shared/agenda/grid/wall-clock.ts';
import { Observable, useSlice } from '../../data/observable.ts';
import { appointmentFacts } from '../appointment-facts.ts';
import classes from './grid.module.css';
import type { Grid } from './grid-context.ts';

/** One tooltip serves the whole grid: a week can hold a thousand appointments. */
export function AppointmentTooltip({ described }: { described: Described }) {
  const { t } = useTranslation();
  const shown = useSlice(described, (state) => state.shown);
  // The entry may have left the document during the delay, and the tooltip needs an element to
  // stand beside.
  if (!shown?.element.isConnected) return null;
  const facts = appointmentFacts(shown.appointment);
  // A line whose value is null or empty is left out below, and an empty label gets no element.
  const lines: [label: string, value: string | null][] = [
    [t('calendar.tooltip.time', 'Heure :'), timeRangeOf(shown.appointment)],
    ['', facts.StatusIcon ? facts.statusLabel : null],
    [t('calendar.tooltip.note', 'Note :'), facts.noteType],
    ['', facts.noteText],
    [t('calendar.tooltip.patient', 'Patient :'), facts.isNote ? null : facts.title],
    [t('calendar.tooltip.phone', 'Téléphone :'), facts.phone],
    [t('calendar.tooltip.reason', 'Raison de la visite :'), facts.reason],
    ['', facts.firstVisit?.label ?? null],
    [t('calendar.tooltip.doctorNote', 'Note du médecin :'), facts.doctorNote],
    [t('calendar.tooltip.patientNote', 'Note du patient :'), facts.patientNote],
  ];
  return (
    <Tooltip
      key={shown.appointment.id}
      opened
      target={shown.element}
      position="right-start"
      offset={16}
      withArrow={false}
      multiline
      className={classes.tooltip}
      label={lines.map(
        ([label, value], index) =>
          value && (
            <div key={index}>
              {label && <span>{label} </span>}
              {value}
            </div>
          ),
      )}
    />
  );
}

class Described extends Observable<{ shown: Parameters<Grid['describe']>[0] }> {
  #timer: ReturnType<typeof setTimeout> | undefined;

  /**
   * Each call cancels the wait of the one before. A pointer that crosses three entries within 400
   * ms thus shows the details of the last alone, once it rests. It is an arrow function because
   * the grid context passes it on without its object.
   */
  readonly describe: Grid['describe'] = (shown) => {
    clearTimeout(this.#timer);
    if (this.state.shown) this.update({ shown: null });
    if (shown) this.#timer = setTimeout(() => this.update({ shown }), 400);
  };
}

export const useDescribed = (): Described => useState(() => new Described({ shown: null }))[0];
