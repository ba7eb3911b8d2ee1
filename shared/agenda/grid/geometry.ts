import { DAY_MINUTES, type Interval } from './wall-clock.ts';

/** Where an entry is drawn: in lane `lane` of `lanes` equal ones, over its interval. */
export interface Placement<Entry> extends Interval {
  entry: Entry;
  lane: number;
  lanes: number;
}

/**
 * Places the overlapping entries of a day side by side. An entry takes at least `leastMinutes`, so that its name can be
 * read. It keeps its lane of `before` where it can, so that nothing jumps when a neighbour moves.
 */
export function layOutDay<Entry extends { id: number }>(
  entries: readonly Entry[],
  intervalOf: (entry: Entry) => Interval,
  leastMinutes: number,
  before: readonly Placement<Entry>[] = [],
): Placement<Entry>[] {
  const formerLanes = new Map(before.map(({ entry, lane }) => [entry.id, lane]));
  const placements = entries
    .map((entry) => {
      const { startMinutes, endMinutes } = intervalOf(entry);
      const drawnEnd = Math.max(endMinutes, startMinutes + leastMinutes);
      return { entry, startMinutes, endMinutes: drawnEnd, lane: 0, lanes: 1 };
    })
    .sort((a, b) => a.startMinutes - b.startMinutes || a.entry.id - b.entry.id);

  const groups: Placement<Entry>[][] = [];
  let active: Placement<Entry>[] = [];
  for (const placement of placements) {
    active = active.filter(({ endMinutes }) => endMinutes > placement.startMinutes);
    const taken = new Set(active.map(({ lane }) => lane));
    const former = formerLanes.get(placement.entry.id);
    if (active.length === 0) groups.push([]);
    else if (former !== undefined && !taken.has(former)) placement.lane = former;
    while (taken.has(placement.lane)) placement.lane++;
    active.push(placement);
    groups.at(-1)!.push(placement);
  }
  for (const group of groups) {
    // A lane that nobody is left in takes no room.
    const used = [...new Set(group.map(({ lane }) => lane))].sort((a, b) => a - b);
    for (const placement of group) {
      placement.lane = used.indexOf(placement.lane);
      placement.lanes = used.length;
    }
  }
  return placements;
}

export type Gesture = 'drag' | 'resize-start' | 'resize-end' | 'select';

/** The length of a slot that is clicked rather than drawn. */
export const SLOT_MINUTES = 15;

/** The free slot under the pointer. In a gap, it begins at the earliest when the entry before has ended. */
export function slotAt(minute: number, step: number, taken: readonly Interval[] = []): Interval {
  const row = Math.floor(minute / step) * step;
  const ends = taken.map(({ endMinutes }) => endMinutes).filter((end) => end <= minute);
  const startMinutes = clamp(Math.max(row, ...ends), 0, DAY_MINUTES - SLOT_MINUTES);
  return { startMinutes, endMinutes: startMinutes + SLOT_MINUTES };
}

/** Where a gesture that began at the minute `pressed` takes an interval. The result snaps to `step`, within the day. */
export function followPointer(
  gesture: Gesture,
  { startMinutes, endMinutes }: Interval,
  { pressed, minute, step }: { pressed: number; minute: number; step: number },
): Interval {
  const snap = (value: number) => Math.round(value / step) * step;
  switch (gesture) {
    case 'drag': {
      const length = Math.max(5, endMinutes - startMinutes);
      // Sideways, an appointment at 09:10 stays at 09:10.
      const isLevel = Math.abs(minute - pressed) < step / 2;
      const start = clamp(
        isLevel ? startMinutes : snap(startMinutes + minute - pressed),
        0,
        DAY_MINUTES - length,
      );
      return { startMinutes: start, endMinutes: start + length };
    }
    case 'resize-start':
      return { startMinutes: clamp(snap(minute), 0, endMinutes - step), endMinutes };
    case 'resize-end':
      return { startMinutes, endMinutes: Math.min(Math.max(snap(minute), startMinutes + step), DAY_MINUTES) };
    case 'select': {
      const rowAt = (value: number) => clamp(Math.floor(value / step) * step, 0, DAY_MINUTES - step);
      return {
        startMinutes: minute < startMinutes ? rowAt(minute) : startMinutes,
        endMinutes: rowAt(Math.max(pressed, minute)) + step,
      };
    }
  }
}

const clamp = (value: number, least: number, most: number) => Math.max(least, Math.min(value, most));
