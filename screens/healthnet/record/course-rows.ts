/*
 * Turns a patient's HealthNet courses into rows for the record's history. Each course can give a
 * row for the prescription, one for the title once it has been decided, and one for each session
 * that no visit already shows. A row carries the patient, the prescription and a tab in its
 * record, and opening the row hands just that to the dialog.
 */
import { actSessionsOf, allowedSessions, hasTitle } from '#shared/healthnet/course-state.ts';
import type { HistoryEntry, HistoryRows } from '../../record/history/history-kind.ts';
import { type CourseTab, openHealthNetModal } from '../modals.ts';

interface Place {
  patientId: number;
  ordonnanceId: number;
  tab: CourseTab;
}

/** The prescriptions, titles and sessions of a patient, in the history of the record. */
export const courseRows: HistoryRows<Place> = {
  entries: ({ courses = [] }, { t }) =>
    courses.flatMap((course) => {
      const { id, patientId, date, prescriberName, reply, sessions } = course;
      // The prefixes in the key keep ids of different kinds apart: prescription 7 gives
      // healthnet-o-7 and session 7 gives healthnet-s-7. An empty tail leaves the row without
      // marks.
      const row = (key: string, day: string, title: string, tail: string, tab: CourseTab) => ({
        key: `healthnet-${key}`,
        date: `${day.slice(0, 10)} 00:00:00`,
        categories: [],
        title,
        marks: tail ? [tail] : [],
        lines: () => [],
        record: { patientId, ordonnanceId: id, tab },
      });
      const rows: HistoryEntry<Place>[] = [];
      if (date)
        rows.push(
          row(`o-${id}`, date, t('healthNet.tabs.ordonnance', 'Ordonnance'), prescriberName, 'ordonnance'),
        );
      if (hasTitle(course) && reply?.decisionDate) {
        const title = t('healthNet.ordonnance.titreSheet', 'Titre de prise en charge');
        rows.push(row(`t-${id}`, reply.decisionDate, title, reply.titre, 'reponse'));
      }
      const acts = actSessionsOf(course);
      for (const session of sessions) {
        // The visit's own row names its session.
        if (session.consultationId && !session.isIndemnity) continue;
        // The second act session of a course that allows 6 reads "2 / 6". Indemnities have no
        // place in that count, so they get no mark.
        const place = session.isIndemnity ? '' : `${acts.indexOf(session) + 1} / ${allowedSessions(course)}`;
        rows.push(row(`s-${session.id}`, session.date, session.acte, place, 'seances'));
      }
      return rows;
    }),

  useActions: ({ record }) => ({ open: () => openHealthNetModal('ordonnance', record) }),
};
