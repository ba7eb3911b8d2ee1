/*
 * Compares a prescription with the patient's other titled courses and lists what speaks against a
 * new title. Each pathology is judged by itself: an initial treatment by the time since the last
 * one, an extension by the chain of courses before it. A last check looks for a treatment still
 * running for something else. Days are compared as "YYYY-MM-DD" strings.
 */
import { addMonths } from '../dates.ts';
import type { HealthNetConfig } from './config.ts';
import { courseState, hasTitle, sessionsOfAct, startOf } from './course-state.ts';
import type { OrdonnanceRecord } from './records.ts';

/** Why the CNS will probably refuse a title. None of these keeps the request from being sent. */
export type TitleWarning =
  | { kind: 'initialAlready'; pathology: string; date: string }
  | { kind: 'extensionMax'; pathology: string; max: 1 | 2 }
  | { kind: 'extensionWithoutInitial' | 'extensionLate'; pathology: string }
  | { kind: 'treatmentRunning'; titre: string };

/**
 * How many months after the start of an initial treatment another one for the same pathology
 * raises a warning.
 */
const INITIAL_MONTHS = 36;

export function titleConsistencyWarnings(
  ordonnance: OrdonnanceRecord,
  ofPatient: readonly OrdonnanceRecord[],
  today: string,
  config: HealthNetConfig,
): TitleWarning[] {
  const others = ofPatient.filter((other) => other.id !== ordonnance.id && hasTitle(other));
  const { type, date, pathologies } = ordonnance;
  const warnings = pathologies.flatMap((pathology): TitleWarning[] => {
    const treated = others.filter((other) => other.pathologies.includes(pathology));
    if (type === 'TP') return extensionWarnings(date, pathology, treated, config);
    // A replaced course doesn't block a new one. The limit itself is free: after a start on
    // 2021-05-10, a prescription of 2024-05-09 is warned about and one of 2024-05-10 isn't.
    const start = treated
      .filter((other) => other.type === 'TI' && other.invalidation?.mode !== 'replaced')
      .map((other) => startOf(other, config))
      .find((start) => start && date && addMonths(start, INITIAL_MONTHS) > date);
    return start ? [{ kind: 'initialAlready', pathology, date: start }] : [];
  });
  const running =
    type === 'TI' &&
    pathologies.length > 0 &&
    others.find((other) => {
      // A course counts as running while its status is "ok" and fewer sessions are done than
      // allowed. One that shares a pathology is left to the checks above.
      const { done, allowed } = courseState(other, today, config);
      return (
        other.status === 'ok' &&
        done < allowed &&
        !other.pathologies.some((each) => pathologies.includes(each))
      );
    });
  if (running) warnings.push({ kind: 'treatmentRunning', titre: running.reply?.titre ?? '' });
  return warnings;
}

function extensionWarnings(
  date: string | null,
  pathology: string,
  treated: readonly OrdonnanceRecord[],
  config: HealthNetConfig,
): TitleWarning[] {
  const { initial, extensions } = chainOf(treated, date);
  const allowsTwo = config.twoExtensionPathologies.includes(pathology);
  const max = allowsTwo ? 2 : 1;
  // The maximum comes first and stands alone: once it is reached, neither a missing initial course
  // nor a late date is reported.
  if (extensions.length >= max) return [{ kind: 'extensionMax', pathology, max }];
  const fourth = (course: OrdonnanceRecord, act: string) => sessionsOfAct(course, act)[3];
  const hasFullExtension = extensions.some((extension) => fourth(extension, 'ZD21'));
  // An earlier extension with four "ZD21" sessions makes up for an initial course that isn't on
  // record.
  if (!initial) return hasFullExtension ? [] : [{ kind: 'extensionWithoutInitial', pathology }];
  // Lateness can't be judged without a date.
  if (!date) return [];
  const lastOfInitial = fourth(initial, 'ZD13');
  const hasAllActs = ['ZD11', 'ZD12', 'ZD13'].every((act) => sessionsOfAct(initial, act).length);
  // Any one of three is enough: six months from the fourth "ZD13" session, 18 months from the
  // initial prescription if each of its three acts was held, or a full first extension where two
  // are allowed. Both last days count.
  const isInTime =
    (!!lastOfInitial && date <= addMonths(lastOfInitial.date, 6)) ||
    (!!initial.date && date <= addMonths(initial.date, 18) && hasAllActs) ||
    (allowsTwo && hasFullExtension);
  return isInTime ? [] : [{ kind: 'extensionLate', pathology }];
}

/** The current treatment of a pathology on a day: its latest initial prescription, and the extensions since. */
function chainOf(treated: readonly OrdonnanceRecord[], date: string | null) {
  // Undated courses are left out, and the id settles the order of two on one day. Without a date
  // for the prescription, all dated courses count.
  const until = treated
    .filter((course) => course.date && (!date || course.date <= date))
    .sort((a, b) => a.date!.localeCompare(b.date!) || a.id - b.id);
  // If there is no initial course this is -1: `until[-1]` is undefined, and the slice from 0 keeps
  // all the extensions.
  const start = until.findLastIndex(({ type }) => type === 'TI');
  return {
    initial: until[start],
    extensions: until.slice(start + 1).filter(({ type }) => type === 'TP'),
  };
}
