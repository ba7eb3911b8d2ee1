import type { Appointment } from '#shared/agenda/appointment.ts';
import { followPointer, type Gesture, slotAt } from '#shared/agenda/grid/geometry.ts';
import {
  DAY_MINUTES,
  type Interval,
  intervalOn,
  minutesBetween,
  type Times,
  timesOn,
} from '#shared/agenda/grid/wall-clock.ts';
import { Observable } from '../../data/observable.ts';

/** One day of one person: a column of the time grid, or a cell of the month. */
export interface Place {
  personId: number;
  day: string;
}

/** What is drawn under the pointer: a free slot, or where an appointment would land. */
export interface Preview extends Place, Interval {
  appointment?: Appointment;
}

interface State {
  preview: Preview | null;
  /** The appointment that is being dragged, or whose drop is being confirmed. */
  dragged: (Place & { id: number }) | null;
}

export interface DragHandlers {
  /** `isDrawn`: the user dragged out the length, rather than clicking. */
  onSlot(personId: number, times: Times, isDrawn: boolean): void;
  /** The preview stays until the promise settles. */
  onDrop(appointment: Appointment, fromPersonId: number, toPersonId: number, times: Times): Promise<void>;
}

/** A hand that shakes by fewer pixels has clicked. */
const THRESHOLD = 4;
/** Within this many pixels of its edge, the grid scrolls under a drag. */
const EDGE = 32;

/** The pointer gestures of all persons' grids. Only the columns that a gesture touches are drawn again. */
export class DragStore extends Observable<State> {
  #isBusy = false;
  #ignoreClicksUntil = 0;

  constructor(private readonly handlers: () => DragHandlers) {
    super({ preview: null, dragged: null });
  }

  /** False during a gesture, and for the click that the browser fires at its end. */
  get isIdle(): boolean {
    return !this.#isBusy && performance.now() > this.#ignoreClicksUntil;
  }

  /** Proposes the free slot under the pointer. Pass null when there is none. */
  hover(column: HTMLElement | null, y = 0, step = 1, entries: readonly Appointment[] = []): void {
    if (!this.#isBusy) this.#show(column && { ...placeOf(column), ...freeSlot(column, y, step, entries) });
  }

  /**
   * Follows a press in a column until its release. Escape, or a release outside the grid, changes nothing. `entries` are
   * those of the column.
   */
  begin(
    press: PointerEvent,
    column: HTMLElement,
    gesture: Gesture,
    step: number,
    entries: readonly Appointment[],
    appointment?: Appointment,
  ): void {
    if (this.#isBusy || press.button !== 0) return;
    this.#isBusy = true;
    const from = placeOf(column);
    const pressed = minuteAt(column, press.clientY);
    const initial = appointment
      ? intervalOn(from.day, appointment)
      : freeSlot(column, press.clientY, step, entries);
    const scroller = column.closest<HTMLElement>('[data-grid-scroller]')!;
    let pointer = press;
    let hasMoved = false;
    let isCancelled = false;

    const follow = () => {
      if (!hasMoved || isCancelled) return;
      const target = gesture === 'drag' ? columnAt(pointer) : column;
      if (!target) return this.#show(null);
      const interval =
        'month' in target.dataset
          ? initial
          : followPointer(gesture, initial, { pressed, minute: minuteAt(target, pointer.clientY), step });
      this.#show({ ...placeOf(target), ...interval, appointment });
    };
    const move = (event: PointerEvent) => {
      if (event.pointerId !== press.pointerId || isCancelled) return;
      pointer = event;
      if (
        !hasMoved &&
        Math.hypot(event.clientX - press.clientX, event.clientY - press.clientY) >= THRESHOLD
      ) {
        hasMoved = true;
        if (appointment) this.update({ dragged: { ...from, id: appointment.id } });
      }
      follow();
    };
    const scroll = () => {
      if (hasMoved && !isCancelled) scrollAtEdges(scroller, pointer, press);
      frame = requestAnimationFrame(scroll);
    };
    let frame = requestAnimationFrame(scroll);
    const cancel = () => {
      isCancelled = true;
      this.update({ preview: null, dragged: null });
    };
    const cancelOnEscape = (event: KeyboardEvent) => {
      if (event.key !== 'Escape') return;
      event.stopPropagation();
      cancel();
    };
    const release = async (event: PointerEvent) => {
      if (event.pointerId !== press.pointerId) return;
      listeners.abort();
      cancelAnimationFrame(frame);
      if (event.type === 'pointercancel') cancel();
      if (hasMoved || isCancelled) this.#ignoreClicksUntil = performance.now() + 300;
      const { preview } = this.state;
      try {
        if (isCancelled) return;
        if (!appointment) {
          const slot = hasMoved && preview ? preview : initial;
          this.handlers().onSlot(from.personId, timesOn(from.day, slot), hasMoved);
        } else if (hasMoved && preview && !isSame(preview, { ...from, ...initial })) {
          const times = droppedTimes(gesture, appointment, preview);
          await this.handlers().onDrop(appointment, from.personId, preview.personId, times);
        }
      } finally {
        this.#isBusy = false;
        this.update({ preview: null, dragged: null });
      }
    };

    const listeners = new AbortController();
    const options = { signal: listeners.signal, capture: true };
    window.addEventListener('pointermove', move, options);
    window.addEventListener('scroll', follow, options);
    window.addEventListener('keydown', cancelOnEscape, options);
    window.addEventListener('pointerup', release, options);
    window.addEventListener('pointercancel', release, options);
  }

  #show(preview: Preview | null): void {
    const before = this.state.preview;
    const isUnchanged =
      preview && before && isSame(preview, before) && preview.appointment === before.appointment;
    if (preview !== before && !isUnchanged) this.update({ preview });
  }
}

/** Returns the value if it lies at this place, for `useSlice`. */
export const ifAt = <Value extends Place>(
  value: Value | null,
  personId: number,
  day: string,
): Value | null => (value?.personId === personId && value.day === day ? value : null);

/** An end that the gesture doesn't touch stays exactly as it is, even if it lies on a later day. */
function droppedTimes(gesture: Gesture, before: Times, preview: Preview): Times {
  const { startAt, endAt } = timesOn(preview.day, preview);
  if (gesture === 'resize-start') return { startAt, endAt: before.endAt };
  if (gesture === 'resize-end') return { startAt: before.startAt, endAt };
  const length = Math.max(5, minutesBetween(before.startAt, before.endAt));
  return { startAt, endAt: new Date(Date.parse(startAt) + length * 60_000).toISOString() };
}

/** Scrolls only towards the side that the pointer has moved to, so that a press near an edge doesn't run away. */
function scrollAtEdges(scroller: HTMLElement, pointer: PointerEvent, press: PointerEvent): void {
  const { top, bottom, left, right } = scroller.getBoundingClientRect();
  const head = scroller.querySelector('[data-timegrid-header]')?.getBoundingClientRect();
  const speed = (at: number, pressed: number, start: number, end: number) => {
    if (at < start + EDGE && at < pressed - EDGE) return -Math.min(start + EDGE - at, EDGE) / 3;
    return at > end - EDGE && at > pressed + EDGE ? Math.min(at - end + EDGE, EDGE) / 3 : 0;
  };
  const x = speed(pointer.clientX, press.clientX, head?.right ?? left, right);
  const y = speed(pointer.clientY, press.clientY, head?.bottom ?? top, bottom);
  if (x || y) scroller.scrollBy(x, y);
}

const isSame = (one: Preview, other: Preview) =>
  (['personId', 'day', 'startMinutes', 'endMinutes'] as const).every((key) => one[key] === other[key]);

const columnAt = ({ clientX, clientY }: PointerEvent) =>
  document.elementFromPoint(clientX, clientY)?.closest<HTMLElement>('[data-day-column]');

const placeOf = ({ dataset }: HTMLElement): Place => ({
  personId: Number(dataset.person),
  day: dataset.date!,
});

function freeSlot(column: HTMLElement, y: number, step: number, entries: readonly Appointment[]) {
  const { day } = placeOf(column);
  return slotAt(
    minuteAt(column, y),
    step,
    entries.map((entry) => intervalOn(day, entry)),
  );
}

function minuteAt(column: HTMLElement, y: number): number {
  const { top, height } = column.getBoundingClientRect();
  return Math.min(Math.max((y - top) / height, 0), 1) * DAY_MINUTES;
}
