/*
 * Prepares the dietetic reports: which texts and measures each has, what they are filled with at
 * first, and on which days an act was held over a whole treatment. The defaults come from the
 * course and its visits, with the saved report laid over them last. The dates come from a chain of
 * related courses, which is built by comparing days as "YYYY-MM-DD" strings.
 */
import { computeBmi } from '../records/measures.ts';
import type { HealthNetConfig } from './config.ts';
import { actSessionsOf, hasTitle, sessionsOfAct } from './course-state.ts';
import type { OrdonnanceRecord, ReportKind, SessionMeasures } from './records.ts';

export const reportTitles: Record<ReportKind, string> = {
  rap1: 'Rapport diététique initial',
  rap2: 'Rapport diététique final',
};

/** The texts of a report, with the room that each takes on the sheet. */
export const reportTexts = [
  { field: 'diag', label: 'Diagnostic', lines: 2, isRequired: true },
  { field: 'assoc', label: 'Problèmes associés', lines: 2 },
  { field: 'info', label: 'Informations recueillies', lines: 4, kind: 'rap1' },
  { field: 'dd', label: 'Diagnostic diététique', lines: 3, kind: 'rap1', isRequired: true },
  { field: 'obj', label: 'Objectifs', lines: 3, isRequired: true },
  { field: 'adv', label: 'Conseils donnés', lines: 4 },
  { field: 'eval', label: 'Évaluation du traitement', lines: 4, kind: 'rap2', isRequired: true },
  { field: 'compl', label: 'Compliance du patient', lines: 2, kind: 'rap2' },
  { field: 'avis', label: 'Avis sur la suite du traitement', lines: 3, kind: 'rap2' },
] as const satisfies readonly {
  field: string;
  label: string;
  lines: number;
  /**
   * Without a kind, the text belongs to both reports.
   */
  kind?: ReportKind;
  isRequired?: true;
}[];

export const reportMeasures = [
  { field: 'poids', label: 'Poids', unit: 'kg' },
  { field: 'taille', label: 'Taille', unit: 'cm' },
  { field: 'tour', label: 'Tour', unit: 'cm' },
  { field: 'imc', label: 'IMC', unit: 'kg/m²' },
  { field: 'autres', label: 'Autres', unit: '' },
] as const;

export type ReportValues = Partial<
  Record<(typeof reportTexts)[number]['field'] | (typeof reportMeasures)[number]['field'], string>
>;

/**
 * `as const` leaves `kind` out of the entries that don't set it, so its presence is tested before
 * its value.
 */
export const textsOfReport = (kind: ReportKind): readonly (typeof reportTexts)[number][] =>
  reportTexts.filter((text) => !('kind' in text) || text.kind === kind);

/** What a report begins with. What was saved for it stays. `bmiFormula` is the doctor's own one. */
export function dieteticReportDefaults(
  kind: ReportKind,
  course: OrdonnanceRecord,
  problems: string,
  { labels }: HealthNetConfig,
  bmiFormula: string | null,
): ReportValues {
  // The final report takes over the diagnosis and the associated problems of the saved initial
  // one, so that they needn't be typed again.
  const initial: ReportValues = kind === 'rap2' ? (course.reports.rap1 ?? {}) : {};
  const acts = course.actes.filter(({ count }) => count > 0).map(({ code }) => code);
  // A code without a label stands alone, as the trim removes the space after it.
  const pathologies = course.pathologies.map((code) => `${code} ${labels.pathologies[code] ?? ''}`.trim());
  // Visits without measures drop out here. The BMI is filled in before the values are picked, so
  // that it gets its range like the weight.
  const sessions = withBmi(
    course.sessions.flatMap(({ measures }) => measures ?? []),
    bmiFormula,
  );
  const measured = (field: keyof SessionMeasures) => {
    // Blank values are skipped: weights of "92", "" and "86" give "92" in the initial report and
    // "92 → 86" in the final one. Two equal ends are written once.
    const values = sessions.flatMap((measures) => measures[field].trim() || []);
    const [first = '', last = ''] = [values[0], values.at(-1)];
    return kind === 'rap2' && first !== last ? `${first} → ${last}` : first;
  };
  // The order matters: the saved report is spread last and wins, even with a field that was
  // emptied on purpose. With `||`, an empty text of the initial report falls back to the list of
  // pathologies and acts.
  return {
    diag: initial.diag || [pathologies.join(' ; '), acts.join(', ')].filter(Boolean).join(' — '),
    assoc: initial.assoc || problems.trim(),
    poids: measured('poids'),
    taille: measured('taille'),
    tour: measured('tour'),
    imc: measured('imc'),
    ...course.reports[kind],
  };
}

/** A patient who is only weighed has the height that was measured last. */
function withBmi(sessions: readonly SessionMeasures[], bmiFormula: string | null): SessionMeasures[] {
  // The height is carried from one visit to the next, so the sessions must come in order of time.
  // Visits before the first height get no computed BMI, and a stored BMI is kept.
  let tai = '';
  return sessions.map((measures) => {
    tai = measures.taille || tai;
    return { ...measures, imc: measures.imc || computeBmi({ tai, poi: measures.poids }, bmiFormula) || '' };
  });
}

/** On which days an act was held in the whole treatment: the initial course, those that it replaced, its extensions. */
export function courseActDates(
  course: OrdonnanceRecord,
  ofPatient: readonly OrdonnanceRecord[],
  act: string,
  until: string,
): string[] {
  // The last day counts too, and an act held twice on one day gives that day twice.
  return coursesOfTreatment(course, ofPatient)
    .flatMap((each) => sessionsOfAct(each, act))
    .map(({ date }) => date)
    .filter((date) => date <= until)
    .sort();
}

function coursesOfTreatment(
  course: OrdonnanceRecord,
  ofPatient: readonly OrdonnanceRecord[],
): OrdonnanceRecord[] {
  const day = dayOf(course);
  // One shared pathology is enough to relate two courses.
  const related = ofPatient.filter(
    ({ id, pathologies }) =>
      id !== course.id && pathologies.some((pathology) => course.pathologies.includes(pathology)),
  );
  // The newest first: the steps below rely on it to find the current initial course and those just
  // before it.
  const initials = related
    .filter((other) => other.type === 'TI' && hasTitle(other) && dayOf(other) <= day)
    .sort((a, b) => dayOf(b).localeCompare(dayOf(a)));
  // `shift` also takes the current initial course off the list, so that only older ones are left
  // to be looked at as replaced.
  const initial = course.type === 'TI' ? course : initials.shift();
  // Goes back through the older courses until one that wasn't replaced. If they are replaced,
  // replaced, finished, replaced, the first two belong to this treatment and the last doesn't.
  const kept = initials.findIndex(({ invalidation }) => invalidation?.mode !== 'replaced');
  const replaced = kept < 0 ? initials : initials.slice(0, kept);
  // Without an initial course the empty string sorts before any day, so the related extensions
  // count from the beginning.
  const start = initial ? dayOf(initial) : '';
  const extensions =
    course.type === 'TP'
      ? related.filter((other) => other.type === 'TP' && dayOf(other) >= start && dayOf(other) <= day)
      : [];
  return [...new Set([course, initial, ...replaced, ...extensions])].filter((each) => each !== undefined);
}

/**
 * A course without a date is placed by its first act session; one with neither sorts before the
 * others.
 */
const dayOf = (course: OrdonnanceRecord): string => course.date ?? actSessionsOf(course)[0]?.date ?? '';
