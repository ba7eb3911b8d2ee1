import { isObject } from './json.ts';
import { alignLines } from './records/align-lines.ts';
import { mergeFixedDataTexts } from './records/text-conflict.ts';

/** An edit as it travels: the changed fields, and the values that they started from. Null stands for a removed one. */
export interface Edit {
  changes: Fields;
  base: Fields;
}

export type Fields = Record<string, unknown>;

/** A field that two people changed. A field of an inner record is named "data.2". */
export interface Conflict {
  field: string;
  theirs: unknown;
  mine: unknown;
}

/** Returns what was changed in a record since it was loaded. An inner record holds its changed fields, if any. */
export function changesOf(loaded: object, current: object): Edit {
  const edit: Edit = { changes: {}, base: {} };
  const [before, after] = [loaded as Fields, current as Fields];
  for (const key of new Set([...Object.keys(before), ...Object.keys(after)])) {
    const [start, mine] = [before[key], after[key]];
    const inner = isObject(start) && isObject(mine) ? changesOf(start, mine) : null;
    if (!inner && isSame(start, mine)) continue;
    edit.changes[key] = inner?.changes ?? mine ?? null;
    edit.base[key] = inner?.base ?? start ?? null;
  }
  return edit;
}

/**
 * The same after attempts whose outcome isn't known. What one of them changed, and the user has taken back since, is
 * sent too: it may be stored.
 */
export function changesAfter(attempts: readonly object[], loaded: object, current: object): Edit {
  const edit = changesOf(loaded, current);
  for (const attempt of attempts) addMissing(edit, changesOf(attempt, current));
  return edit;
}

function addMissing(edit: Edit, other: Edit): void {
  for (const [key, changes] of Object.entries(other.changes)) {
    const base = other.base[key];
    const [mine, start] = [edit.changes[key], edit.base[key]];
    if (!Object.hasOwn(edit.changes, key)) {
      edit.changes[key] = changes;
      edit.base[key] = base;
    } else if (isObject(mine) && isObject(start) && isObject(changes) && isObject(base))
      addMissing({ changes: mine, base: start }, { changes, base });
  }
}

/**
 * Merges the two changes of one field, such as the measures in a text. Undefined leaves it to the general rule, and null
 * makes it a conflict.
 */
export type MergeField = (
  field: string,
  versions: { start: unknown; theirs: unknown; mine: unknown },
) => unknown;

/**
 * Merges an edit with what is stored by now. `merged` holds the fields to write, and only those. A field still as it
 * started takes the new value; in a text, a line that only one person changed is taken from that person. Without a
 * base, a field is written as it was sent.
 */
export function mergeChanges(
  stored: object,
  changes: Fields,
  base: Fields | null | undefined,
  mergeField: MergeField = () => undefined,
): { merged: Fields; conflicts: Conflict[] } {
  const merged: Fields = {};
  const conflicts: Conflict[] = [];
  for (const [key, mine] of Object.entries(changes)) {
    const theirs = (stored as Fields)[key];
    const isGuarded = base && Object.hasOwn(base, key);
    const start = isGuarded ? base[key] : theirs;
    if (mine === undefined) continue;
    if (isGuarded && isObject(start) && isObject(mine)) {
      const present = isObject(theirs) ? theirs : {};
      const inner = mergeChanges(present, mine, start, (field, versions) =>
        mergeField(`${key}.${field}`, versions),
      );
      if (Object.keys(inner.merged).length) merged[key] = { ...present, ...inner.merged };
      conflicts.push(...inner.conflicts.map((each) => ({ ...each, field: `${key}.${each.field}` })));
      continue;
    }
    if (isSame(theirs, mine)) continue;
    const value =
      isSame(theirs, start) || isSameText(theirs, start)
        ? mine
        : merge({ start, theirs, mine }, key, mergeField);
    if (value === undefined) conflicts.push({ field: key, theirs: theirs ?? null, mine });
    else if (!isSame(value, theirs)) merged[key] = value;
  }
  return { merged, conflicts };
}

/** A record may be stored without the blank that somebody had typed before the next word. */
const isSameText = (stored: unknown, start: unknown): boolean =>
  typeof stored === 'string' && typeof start === 'string' && stored.trim() === start.trim();

function merge(
  versions: { start: unknown; theirs: unknown; mine: unknown },
  field: string,
  mergeField: MergeField,
): unknown {
  const merged = mergeField(field, versions);
  if (merged !== undefined) return merged ?? undefined;
  return mergeIfTexts(versions.start, versions.theirs, versions.mine);
}

/** For `mergeField`: formatted text, where half of each version could leave half a tag. */
export const neverMerged: MergeField = () => null;

/** Returns the record to store: what was written, and what the stored one holds beyond the fields that we read. */
export function carryOver(stored: Fields, read: object, written: object): Fields {
  const unknown = Object.entries(stored).filter(([key]) => !Object.hasOwn(read, key));
  return { ...Object.fromEntries(unknown), ...written };
}

/** Compares two JSON values. A missing value equals null and an empty text. */
export function isSame(left: unknown, right: unknown): boolean {
  if ((left ?? '') === (right ?? '')) return true;
  if (typeof left !== 'object' || typeof right !== 'object' || !left || !right) return false;
  if (Array.isArray(left) !== Array.isArray(right)) return false;
  const [one, other] = [left as Fields, right as Fields];
  return [...new Set([...Object.keys(one), ...Object.keys(other)])].every((key) =>
    isSame(one[key], other[key]),
  );
}

function mergeIfTexts(...versions: [start: unknown, theirs: unknown, mine: unknown]): string | undefined {
  const [start, theirs, mine] = versions.map((version) => version ?? '');
  const areTexts = typeof start === 'string' && typeof theirs === 'string' && typeof mine === 'string';
  return areTexts ? (mergeTexts(start, theirs, mine) ?? undefined) : undefined;
}

/** For `mergeField`: merges lists item by item. What two people added stays; an item that both changed is a conflict. */
export const mergeLists: MergeField = (_, versions) => mergeItems(versions, () => null);

/**
 * The two versions of a field that is a conflict, each with everything that only one person changed: in a list or a text
 * of several lines, they differ only in what both changed.
 */
export function versionsWithRest(versions: { start: unknown; theirs: unknown; mine: unknown }): {
  theirs: unknown;
  mine: unknown;
} {
  const keep = (settle: Settle): unknown => {
    const [start, theirs, mine] = [versions.start, versions.theirs, versions.mine].map((text) => text ?? '');
    const areTexts = typeof start === 'string' && typeof theirs === 'string' && typeof mine === 'string';
    return areTexts ? mergeLines(start, theirs, mine, settle) : mergeItems(versions, settle);
  };
  return {
    theirs: keep((theirs) => theirs) ?? versions.theirs,
    mine: keep((_, mine) => mine) ?? versions.mine,
  };
}

/** Undefined unless all three are lists and each item that both changed is settled. */
function mergeItems(
  { start, theirs, mine }: { start: unknown; theirs: unknown; mine: unknown },
  settle: Settle,
): unknown[] | undefined {
  const lists = [start, theirs, mine];
  if (!lists.every(Array.isArray)) return undefined;
  const items = new Map<string, unknown>();
  const [before, stored, wanted] = lists.map((list) =>
    list
      .map((item) => {
        const line = asLine(item);
        items.set(line, item);
        return line;
      })
      .join('\n'),
  ) as [string, string, string];
  const merged = mergeLines(
    before,
    stored,
    wanted,
    (left, right, isInsertion, all) =>
      isInsertion ? `${left}\n${right}` : settle(left, right, isInsertion, all),
    (line, other) => likeness(items.get(line), items.get(other)),
  );
  return merged === null ? undefined : linesOf(merged).map((line) => items.get(line));
}

/** How much of two records is the same, by the length of their values. A changed dose leaves the medicine's name. */
function likeness(one: unknown, other: unknown): number {
  if (!isObject(one) || !isObject(other)) return 0;
  let [same, all] = [0, 0];
  for (const key of new Set([...Object.keys(one), ...Object.keys(other)])) {
    const [left, right] = [JSON.stringify(one[key] ?? ''), JSON.stringify(other[key] ?? '')];
    all += Math.max(left.length, right.length);
    if (isSame(one[key], other[key])) same += left.length - '""'.length;
  }
  return same / all;
}

/** Equal items give equal texts, whatever the order of their fields. */
const asLine = (item: unknown): string =>
  JSON.stringify(
    isObject(item)
      ? Object.fromEntries(
          Object.entries(item)
            .filter(([, value]) => !isSame(value, null))
            .sort(),
        )
      : item,
  );

/** Merges two versions of a text line by line. Returns null if both changed the same line. */
export function mergeTexts(start: string, theirs: string, mine: string): string | null {
  return mergeLines(start, theirs, mine, () => null);
}

/** The same for a text that nobody is asked about: where both changed a line, both versions stay. */
export function mergeDrafts(startText: string, theirText: string, myText: string): string {
  return mergeLines(startText, theirText, myText, (theirs, mine, _, start) => {
    const left = withoutRemoved(start, theirs, mine);
    const right = withoutRemoved(start, mine, theirs);
    // What somebody typed on from the other's version holds it already.
    if (holds(right, left)) return right;
    return holds(left, right) ? left : mergeFixedDataTexts(left, right);
  })!;
}

/**
 * Whether a text has the other one in it as whole words: "38" is no part of "138/80", and half a word may be the
 * beginning of another one that somebody is typing.
 */
function holds(text: string, part: string): boolean {
  const around = text.split(part);
  // After a blank, the last word was finished.
  const isFinished = /\s$/.test(part);
  return (
    !part ||
    around
      .slice(1)
      .some(
        (after, index) =>
          !/[\p{L}\p{N}]$/u.test(around[index]!) && (isFinished || !/^[\p{L}\p{N}]/u.test(after)),
      )
  );
}

/** One person's version without the lines that only the other one has changed or removed. */
function withoutRemoved(startText: string, text: string, otherText: string): string {
  const [start, lines] = [linesOf(startText), linesOf(text)];
  const kept = new Set(
    alignLines(start, linesOf(otherText)).map(({ before, after }) => after !== null && before),
  );
  const removed = alignLines(start, lines).map(
    ({ before, after }) => before !== null && !kept.has(before) && after,
  );
  return lines.filter((_, index) => !removed.includes(index)).join('\n');
}

/** Some neighbouring lines of the starting text, from `start` up to `end`, and what one person put there. */
interface Hunk {
  start: number;
  end: number;
  lines: readonly string[];
}

/** Decides about lines that both changed. Null makes the whole text a conflict. */
type Settle = (theirs: string, mine: string, isInsertion: boolean, start: string) => string | null;

/** From 0 for two lines that have nothing in common, to 1. */
type Likeness = (line: string, other: string) => number;

function mergeLines(
  startText: string,
  theirText: string,
  myText: string,
  settle: Settle,
  likeness?: Likeness,
): string | null {
  const start = linesOf(startText);
  const waiting = [theirText, myText].map((text) => hunksOf(start, linesOf(text), likeness));
  const merged: string[] = [];
  let at = 0;
  for (;;) {
    const first = waiting.flatMap(([next]) => next ?? []).sort(byPlace)[0];
    if (!first) return [...merged, ...start.slice(at)].join('\n');
    const place = { start: first.start, end: first.end };
    const taken: Hunk[][] = [[], []];
    for (let grew = true; grew; ) {
      grew = false;
      waiting.forEach((hunks, person) => {
        if (!hunks[0] || !meet(hunks[0], place)) return;
        place.end = Math.max(place.end, hunks[0].end);
        taken[person]!.push(hunks.shift()!);
        grew = true;
      });
    }
    merged.push(...start.slice(at, place.start));
    at = place.end;
    const [theirs, mine] = taken.map((hunks) => hunks.length > 0 && applied(start, place, hunks));
    if (!theirs || !mine) merged.push(...(theirs || mine || []));
    else {
      const before = start.slice(place.start, place.end);
      const settled = together(theirs, mine, !before.length) ?? settleLines(before, theirs, mine, settle);
      if (!settled) return null;
      merged.push(...settled);
    }
  }
}

const linesOf = (text: string): string[] => (text ? text.split(/\r?\n/) : []);

const byPlace = (one: Hunk, other: Hunk): number => one.start - other.start || one.end - other.end;

/** Whether two changes touch the same lines, or insert at the same place. */
const meet = (hunk: Hunk, place: Omit<Hunk, 'lines'>): boolean =>
  (hunk.start < place.end && hunk.end > place.start) ||
  (hunk.start === place.start && hunk.end === place.end);

/** One person's changes. Where as many lines came as went, or none came, each line is a change of its own. */
function hunksOf(start: readonly string[], text: readonly string[], likeness?: Likeness): Hunk[] {
  const hunks: { start: number; end: number; lines: string[] }[] = [];
  let isOpen = false;
  let at = 0;
  for (const { before, after } of alignLines(start, text)) {
    const isKept = before !== null && after !== null;
    if (before !== null) at = before + 1;
    if (!isKept) {
      if (!isOpen) {
        const from = before ?? at;
        hunks.push({ start: from, end: from, lines: [] });
      }
      const hunk = hunks.at(-1)!;
      hunk.end = at;
      if (after !== null) hunk.lines.push(text[after]!);
    }
    isOpen = !isKept;
  }
  return hunks.flatMap((hunk) => {
    const { length } = hunk.lines;
    if (length && length !== hunk.end - hunk.start)
      return likeness ? splitByLikeness(start, hunk, likeness) : hunk;
    return start.slice(hunk.start, hunk.end).map((_, index) => ({
      start: hunk.start + index,
      end: hunk.start + index + 1,
      lines: hunk.lines.slice(index, index + 1),
    }));
  });
}

/** Takes each line for a changed one if a new line is like it, so that it is a change of its own beside what was added. */
function splitByLikeness(start: readonly string[], { lines, ...place }: Hunk, likeness: Likeness): Hunk[] {
  const hunks: Hunk[] = [];
  let next = 0;
  for (let at = place.start; at < place.end; at++) {
    const alike = lines.map((line, index) => (index < next ? 0 : likeness(start[at]!, line)));
    const best = alike.indexOf(Math.max(...alike));
    const isChanged = alike[best]! > 0;
    if (isChanged && best > next) hunks.push({ start: at, end: at, lines: lines.slice(next, best) });
    hunks.push({ start: at, end: at + 1, lines: isChanged ? [lines[best]!] : [] });
    if (isChanged) next = best + 1;
  }
  if (next < lines.length) hunks.push({ start: place.end, end: place.end, lines: lines.slice(next) });
  return hunks;
}

/** What one person made of these lines. */
function applied(start: readonly string[], place: Omit<Hunk, 'lines'>, hunks: readonly Hunk[]): string[] {
  const lines: string[] = [];
  let at = place.start;
  for (const hunk of hunks) {
    lines.push(...start.slice(at, hunk.start), ...hunk.lines);
    at = hunk.end;
  }
  return [...lines, ...start.slice(at, place.end)];
}

/** The lines on which both agree. Of two insertions, the one that holds the other, as after a save sent again. */
function together(
  theirs: readonly string[],
  mine: readonly string[],
  isInsertion: boolean,
): readonly string[] | null {
  const pairs = alignLines(theirs, mine);
  const isWhole = (side: 'before' | 'after') => pairs.every((pair) => pair[side] !== null);
  if (isWhole('after') && (isInsertion || isWhole('before'))) return mine;
  return isInsertion && isWhole('before') ? theirs : null;
}

function settleLines(
  start: readonly string[],
  theirs: readonly string[],
  mine: readonly string[],
  settle: Settle,
): string[] | null {
  const settled = settle(theirs.join('\n'), mine.join('\n'), !start.length, start.join('\n'));
  return settled === null ? null : linesOf(settled);
}
