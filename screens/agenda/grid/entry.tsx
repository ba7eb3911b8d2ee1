import { IconNote, IconNotes, IconSparkles } from '@tabler/icons-react';
import type { ComponentProps, CSSProperties, FocusEvent, PointerEvent } from 'react';
import type { Appointment } from '#shared/agenda/appointment.ts';
import type { Gesture } from '#shared/agenda/grid/geometry.ts';
import { dayOf, timeOf, timeRangeOf } from '#shared/agenda/grid/wall-clock.ts';
import type { CalendarPerson } from '#shared/agenda/persons.ts';
import { type AppointmentFacts, appointmentFacts } from '../appointment-facts.ts';
import type { AgendaView } from '../view-store.ts';
import classes from './grid.module.css';
import type { Grid } from './grid-context.ts';

interface Props extends ComponentProps<'button'> {
  appointment: Appointment;
  /** How many lines of text it has room for. */
  lines: number;
  hasHandles?: boolean;
}

/** An appointment or a note in a grid. It uses no hooks and has no listeners: see `entryListeners`. */
export function Entry({ appointment, lines, hasHandles, style, ...button }: Props) {
  const facts = appointmentFacts(appointment);
  const Marker = facts.isNote ? IconNote : facts.doctorNote || facts.patientNote ? IconNotes : null;
  return (
    <button
      type="button"
      tabIndex={-1}
      className={classes.entry}
      data-event-id={appointment.id}
      data-status={facts.status}
      data-compact={lines < 2 || undefined}
      style={{ ...style, '--colour': facts.colour } as CSSProperties}
      {...button}
    >
      <span className={classes.time}>
        {lines < 2 ? timeOf(appointment.startAt) : timeRangeOf(appointment)}
      </span>
      <span className={classes.name}>
        <Signs facts={facts} />
        {facts.title}
      </span>
      {lines > 2 && facts.reason && <span className={classes.reason}>{facts.reason}</span>}
      {lines > 1 && Marker && (
        <Marker className={classes.marker} data-note={facts.isNote || undefined} aria-hidden />
      )}
      {hasHandles && <span className={classes.handle} data-gesture="resize-start" />}
      {hasHandles && <span className={classes.handle} data-gesture="resize-end" />}
    </button>
  );
}

function Signs({ facts: { StatusIcon, statusLabel, firstVisit } }: { facts: AppointmentFacts }) {
  return (
    <>
      {StatusIcon && <StatusIcon role="img" aria-label={statusLabel} />}
      {firstVisit && (
        <IconSparkles
          role="img"
          aria-label={firstVisit.label}
          color={`var(--mantine-color-${firstVisit.colour}-text)`}
        />
      )}
    </>
  );
}

/** The listeners of a column or cell, for all the entries in it. Without `step`, its free room starts no gesture. */
export function entryListeners(
  { drags, describe }: Grid,
  agenda: AgendaView,
  person: CalendarPerson,
  appointments: readonly Appointment[],
  step?: number,
): ComponentProps<'div'> {
  const entryOf = (target: EventTarget) => {
    const element = (target as Element).closest<HTMLElement>('[data-event-id]');
    const appointment = element && appointments.find(({ id }) => id === Number(element.dataset.eventId));
    return appointment ? { element, appointment } : null;
  };
  const showDetails = ({ target }: PointerEvent | FocusEvent) =>
    describe(drags.isIdle ? entryOf(target) : null);
  return {
    onPointerDown({ target, currentTarget, nativeEvent }) {
      describe(null);
      const appointment = entryOf(target)?.appointment;
      const handle = (target as HTMLElement).dataset.gesture as Gesture | undefined;
      // An entry of several days is moved on its first.
      if (appointment && dayOf(appointment.startAt) !== currentTarget.dataset.date) return;
      if (appointment) drags.begin(nativeEvent, currentTarget, handle ?? 'drag', step ?? 1, appointment);
      else if (step) drags.begin(nativeEvent, currentTarget, 'select', step);
    },
    onClick({ target }) {
      describe(null);
      const appointment = entryOf(target)?.appointment;
      if (appointment && drags.isIdle) agenda.edit(person, appointment);
    },
    onPointerMove({ target, currentTarget, clientY }) {
      if (step) drags.hover(target === currentTarget ? currentTarget : null, clientY, step);
    },
    onPointerOver: showDetails,
    onPointerLeave() {
      drags.hover(null);
      describe(null);
    },
    onFocus: (event) => event.target.matches(':focus-visible') && showDetails(event),
    onBlur: () => describe(null),
  };
}
