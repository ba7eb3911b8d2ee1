import { IconNote, IconNotes } from '@tabler/icons-react';
import { type ComponentProps, type CSSProperties, type FocusEvent, memo, type PointerEvent } from 'react';
import type { Appointment } from '#shared/agenda/appointment.ts';
import type { Gesture } from '#shared/agenda/grid/geometry.ts';
import { dayOf, timeOf, timeRangeOf } from '#shared/agenda/grid/wall-clock.ts';
import type { CalendarPerson } from '#shared/agenda/persons.ts';
import { appointmentFacts } from '../appointment-facts.ts';
import { pendingChanges } from '../change-appointment.ts';
import type { AgendaView } from '../view-store.ts';
import classes from './grid.module.css';
import type { Grid } from './grid-context.ts';

interface Props extends Partial<Record<'top' | 'height' | 'left' | 'width', string>> {
  appointment: Appointment;
  /** How many lines of text it has room for. */
  lines: number;
  /** It lies beside another. */
  isShared?: boolean;
  isDragged?: boolean;
  /** It shows where a dragged appointment would land. */
  isPreview?: boolean;
}

/** An appointment or a note in a grid. A week holds a thousand, so it has few elements and no listeners of its own. */
export const Entry = memo(function Entry({
  appointment,
  lines,
  isShared,
  isDragged,
  isPreview,
  ...box
}: Props) {
  const {
    isNote,
    title,
    reason,
    colour,
    status,
    statusLabel,
    StatusIcon,
    firstVisit,
    doctorNote,
    patientNote,
  } = appointmentFacts(appointment);
  const Marker = isNote ? IconNote : doctorNote || patientNote ? IconNotes : null;
  return (
    // biome-ignore lint/a11y/useSemanticElements: a button would centre the text in a long appointment
    <div
      role="button"
      tabIndex={-1}
      className={classes.entry}
      data-event-id={isPreview ? undefined : appointment.id}
      data-drop-preview-for={isPreview ? appointment.id : undefined}
      data-status={status}
      data-shared={isShared || undefined}
      data-dragged={isDragged || undefined}
      style={{ ...box, '--colour': colour } as CSSProperties}
    >
      <span className={classes.time}>
        {lines < 2 ? `${timeOf(appointment.startAt)} ` : `${timeRangeOf(appointment)}\n`}
      </span>
      {StatusIcon && <StatusIcon className={classes.sign} role="img" aria-label={statusLabel} />}
      {firstVisit && (
        <span
          className={classes.sign}
          role="img"
          aria-label={firstVisit.label}
          data-first-visit={firstVisit.colour}
        />
      )}
      {title.replaceAll('\n', ' ')}
      {lines > 2 && reason && <span className={classes.reason}>{`\n${reason}`}</span>}
      {lines > 1 && Marker && (
        <Marker className={classes.marker} data-note={isNote || undefined} aria-hidden />
      )}
    </div>
  );
});

/** The top and bottom edges of an entry resize it. The style sheet shows the cursor there. */
function gestureAt(entry: HTMLElement, y: number): Gesture {
  const { top, bottom } = entry.getBoundingClientRect();
  if (y < top + 3) return 'resize-start';
  return y >= bottom - 5 ? 'resize-end' : 'drag';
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
      if (agenda.isReadOnly(person)) return;
      const entry = entryOf(target);
      if (!entry) return step && drags.begin(nativeEvent, currentTarget, 'select', step, appointments);
      // A second move could overtake the first on its way to the online agenda.
      if (pendingChanges.concern(entry.appointment.id)) return;
      // An entry of several days is moved on its first.
      if (dayOf(entry.appointment.startAt) !== currentTarget.dataset.date) return;
      const gesture = step ? gestureAt(entry.element, nativeEvent.clientY) : 'drag';
      drags.begin(nativeEvent, currentTarget, gesture, step ?? 1, appointments, entry.appointment);
    },
    onClick({ target }) {
      describe(null);
      const appointment = entryOf(target)?.appointment;
      if (appointment && drags.isIdle) agenda.edit(person, appointment);
    },
    onKeyDown(event) {
      const entry = event.key === 'Enter' || event.key === ' ' ? entryOf(event.target) : null;
      if (!entry) return;
      event.preventDefault();
      entry.element.click();
    },
    onPointerMove({ target, currentTarget, clientY }) {
      if (step && !agenda.isReadOnly(person))
        drags.hover(target === currentTarget ? currentTarget : null, clientY, step, appointments);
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
