import { use } from 'react';
import type { Appointment } from '#shared/agenda/appointment.ts';
import { type DayRange, rangeOf, stepPeriod, type View } from '#shared/agenda/grid/periods.ts';
import { instantAt, minuteOn, type Times } from '#shared/agenda/grid/wall-clock.ts';
import type { CalendarPerson } from '#shared/agenda/persons.ts';
import { localDay } from '#shared/dates.ts';
import { Observable, useSlice } from '../data/observable.ts';
import { WindowDoctor } from '../data/operations.ts';
import { useInstallation } from '../shell/context.ts';
import { useToday } from '../ui/today.ts';
import type { ChosenPatient, Slot } from './editor/editor-values.ts';
import type { SearchedPatient } from './page/patient-search.tsx';

/** What the editor is open on. */
export type Editing = ({ kind: 'new'; person: CalendarPerson } & Slot) | ({ kind: 'existing' } & Opened);

interface Opened {
  person: CalendarPerson;
  appointment: Appointment;
}

/** Another page has led here to choose a time for its patient, and hears of the appointment. */
export interface BookingFor {
  patient: ChosenPatient;
  /** The doctor who has the patient's card. */
  doctor: string;
  onBooked(booked: { startAt: string; person: CalendarPerson }): void;
}

/** Why nothing can be changed: the service is away and its copy is shown, or the agenda is being moved online. */
export interface ReadOnly {
  reason: 'copy' | 'transferring';
  /** When the copy was last complete. */
  savedAt: string | null;
}

interface ViewState {
  panel: 'schedule' | 'queue';
  view: View;
  /** A day of the period that is shown. */
  day: string;
  /** The queue has its own day, so that a look at it leaves the calendars where they are. Null follows today. */
  queueDay: string | null;
  /** A day of the month that was chosen in the sidebar. Null follows the day that is shown. */
  browsedMonth: string | null;
  showWeekends: boolean;
  /** An index into `zoomLevels`. */
  zoom: number;
  /** A minute of the day that the time grid is asked to scroll to its middle. */
  centring: number | null;
  /** Null until the user chooses: the first person is then shown. */
  selectedPersonId: number | null;
  pinnedPersonIds: readonly number[];
  isSidebarShown: boolean;
  /** The saved view and day have been read, or couldn't be. */
  isRestored: boolean;
  editing: Editing | null;
  bookingFor: BookingFor | null;
  /** An appointment that was opened while its agenda was read-only. */
  reading: Opened | null;
  printing: { person: CalendarPerson; day: string } | null;
  /** The patient whose visits are listed beside the calendars. */
  history: SearchedPatient | null;
  /** The day chosen in another agenda's feed. It holds until midnight. */
  icsPick: { day: string; pickedOn: string } | null;
  /**
   * The agendas that can only be read at the moment, by doctor. A gesture or a new appointment then does nothing, and an
   * appointment opens its details. An editor that was open before stays, with what was typed.
   */
  readOnly: Readonly<Record<string, ReadOnly>>;
}

export const zoomLevels = [
  { minutesPerRow: 30, labelIntervalMinutes: 60 },
  { minutesPerRow: 15, labelIntervalMinutes: 30 },
  { minutesPerRow: 10, labelIntervalMinutes: 30 },
  { minutesPerRow: 5, labelIntervalMinutes: 15 },
] as const;

/** Whether the person has this id, or had it before the agenda moved online. */
export const hasId = (person: CalendarPerson, id: number | null): boolean =>
  person.id === id || person.formerId === id;

/** What the agenda page shows. It outlives the page, so the agenda is where it was after a record or an invoice. */
export class AgendaView extends Observable<ViewState> {
  /** The minute at the top of the time grid. It changes with every scroll, and nothing is drawn from it. */
  topMinute = 7.75 * 60;
  /** The day of the last look at the agenda. */
  #lastSeen = localDay();

  constructor(private readonly pinsKey: string) {
    super({
      panel: 'queue',
      queueDay: null,
      browsedMonth: null,
      view: 'week',
      day: localDay(),
      showWeekends: true,
      zoom: 1,
      centring: null,
      selectedPersonId: null,
      pinnedPersonIds: localStorage.getItem(pinsKey)?.match(/\d+/g)?.map(Number) ?? [],
      isSidebarShown: true,
      isRestored: false,
      editing: null,
      bookingFor: null,
      reading: null,
      printing: null,
      history: null,
      icsPick: null,
      readOnly: {},
    });
  }

  set(changes: Partial<ViewState>): void {
    this.update(changes);
  }

  /** Whoever goes to a day sees its month, also where the calendars are there already. */
  protected override update(changes: Partial<ViewState>): void {
    const isMove = 'day' in changes || 'queueDay' in changes;
    super.update(isMove ? { browsedMonth: null, ...changes } : changes);
  }

  /** Shows the calendars in a view, at a day. */
  go(view: View, day = this.state.day): void {
    this.update({ panel: 'schedule', view, day });
  }

  goToToday(): void {
    const day = localDay();
    if (this.state.panel === 'queue') this.showQueue();
    else this.update({ day, centring: this.state.view === 'day' ? minuteOn(day, new Date()) : null });
  }

  step(direction: 1 | -1): void {
    const { panel, view, day, queueDay } = this.state;
    if (panel === 'queue') this.showQueue(stepPeriod('day', queueDay ?? localDay(), direction));
    else this.update({ day: stepPeriod(view, day, direction) });
  }

  showQueue(day = localDay()): void {
    this.update({ panel: 'queue', queueDay: day === localDay() ? null : day });
  }

  togglePin(person: CalendarPerson): void {
    const before = this.state.pinnedPersonIds;
    const others = before.filter((id) => !hasId(person, id));
    const pinnedPersonIds = others.length < before.length ? others : [...before, person.id];
    this.update({ pinnedPersonIds });
    localStorage.setItem(this.pinsKey, pinnedPersonIds.join());
  }

  /** Opens the editor on a new slot: by default, half an hour of the day that is shown. */
  book(person: CalendarPerson, slot: Partial<Slot> = {}): void {
    if (this.isReadOnly(person)) return;
    const patient = this.patientFor(person);
    this.update({ editing: { kind: 'new', person, ...this.#nextSlot(), patient, ...slot } });
  }

  /** The patient for whom a time is being chosen, as the person's doctor knows him. */
  patientFor({ doctorCode }: CalendarPerson): ChosenPatient | undefined {
    const { patient, doctor } = this.state.bookingFor ?? {};
    return patient && doctor && doctor !== doctorCode ? { ...patient, source: 'colleague', doctor } : patient;
  }

  edit(person: CalendarPerson, appointment: Appointment): void {
    // What opens late, after a slow answer, doesn't replace what is being typed, perhaps for another doctor.
    if (this.state.editing) return;
    const opened = { person, appointment };
    this.update(this.isReadOnly(person) ? { reading: opened } : { editing: { kind: 'existing', ...opened } });
  }

  isReadOnly({ doctorCode }: CalendarPerson): boolean {
    return doctorCode in this.state.readOnly;
  }

  /**
   * After a look at days that have passed, shows today again; this week or month stays as it is. The way back to the
   * agenda leads to the same day, unless a new one has begun since.
   */
  leavePast(isWayBack = false): void {
    const today = localDay();
    const isSameDay = this.#lastSeen === today;
    this.#lastSeen = today;
    if (isWayBack && isSameDay) return;
    const { day, queueDay } = this.state;
    if (day < today) this.update({ day: today });
    if (queueDay && queueDay < today) this.update({ queueDay: null });
  }

  /** From the next five minutes on if today is shown, else in the morning of the first day. */
  #nextSlot(): Times {
    const today = localDay();
    const { panel, queueDay } = this.state;
    const { first, last } = panel === 'queue' ? rangeOf('day', queueDay ?? today) : this.#period();
    const isToday = first <= today && today <= last;
    const day = isToday ? today : first;
    const minute = isToday ? Math.ceil(minuteOn(day, new Date()) / 5) * 5 : 8 * 60;
    return { startAt: instantAt(day, minute), endAt: instantAt(day, minute + 30) };
  }

  /** What the calendars show, without the ends of the neighbouring months. */
  #period(): DayRange {
    const { view, day } = this.state;
    const month = day.slice(0, 8);
    return view === 'month' ? { first: `${month}01`, last: `${month}31` } : rangeOf(view, day);
  }
}

const views = new Map<string, AgendaView>();

/** Returns the view of the signed-in person at the window's doctor, or of the whole practice while there is none. */
export function useAgendaView(): AgendaView {
  const doctor = use(WindowDoctor) ?? 'practice';
  const key = `${doctor} ${useInstallation().user?.userId ?? ''}`;
  if (!views.has(key)) views.set(key, new AgendaView(`agenda-pins ${doctor}`));
  return views.get(key)!;
}

/** Subscribes to a slice of the view. `select` must not build a new object. */
export const useViewSlice = <Slice>(select: (state: ViewState) => Slice): Slice =>
  useSlice(useAgendaView(), select);

/** The day of the queue, or a day of the period that the calendars show. */
export function useShownDay(): string {
  const today = useToday();
  return useViewSlice(({ panel, day, queueDay }) => (panel === 'queue' ? (queueDay ?? today) : day));
}
