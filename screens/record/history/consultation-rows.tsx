/*
 * Turns consultations into rows of the history, with their categories, lines, actions and notes.
 * `entries` parses the stored texts once, and both the categories and the lines of a row come from
 * that result. The record travels along in the entry, so that the actions and the attachment can
 * work on it.
 */
import {
  type Consultation,
  type ConsultationDataType,
  parseConsultationData,
} from '#shared/records/consultations.ts';
import { authorKey } from '#shared/records/kinds.ts';
import { CONSULTATIONS, consultationCategory } from '#shared/records/layout/categories.ts';
import { useRequest } from '../../data/operations.ts';
import { Slots } from '../../shell/extensions.tsx';
import { measuresLine } from '../../ui/measures-line.ts';
import { consultationNotes } from '../extension-points.ts';
import { useRestoreConsultation } from '../store/record.ts';
import { ConsultationDialog } from './consultation-dialog.tsx';
import type { HistoryLine, HistoryRows, RowContext } from './history-kind.ts';

export const consultationRows: HistoryRows<Consultation> = {
  entries: ({ consultations, consultationDataTypes }, context) =>
    consultations.map((record) => {
      const texts = parseConsultationData(record.data);
      // Texts of the types 3 and 7 give three categories: the general one and one for each type. A
      // text of an unknown type still adds its category, though it gets no line.
      return {
        key: `consultation-${record.id}`,
        authorKey: authorKey('consultation_data', record.id),
        date: record.created_at,
        categories: [CONSULTATIONS, ...Object.keys(texts).map((id) => consultationCategory(Number(id)))],
        // A function, so the lines are put together when they are asked for.
        lines: () => consultationDataLines(texts, consultationDataTypes, context),
        record,
      };
    }),

  // Calls hooks, so it must run while a component renders, not in a click handler.
  useActions({ record }, { patientId, openDialog }) {
    const request = useRequest();
    const restore = useRestoreConsultation(patientId);
    return {
      restore: () => restore(record),
      edit: () => openDialog((close) => <ConsultationDialog consultation={record} onClose={close} />),
      delete: () => request('delete-consultation-data', { id: record.id }),
    };
  },

  // An entry with an `origin` gets no notes.
  Attachment: ({ item, host }) =>
    item.origin ? null : <Slots point={consultationNotes} props={{ consultationId: item.record.id, host }} />,
};

/** One line per text, by ascending type id. Types that are switched off are shown too. */
function consultationDataLines(
  texts: Record<string, string>,
  types: readonly ConsultationDataType[],
  context: RowContext,
): HistoryLine[] {
  // JavaScript lists integer keys in ascending order, however they were stored: 2 comes before 10.
  return Object.entries(texts).flatMap(([id, text]) => {
    const type = types.find((each) => each.id === Number(id));
    if (!type) return [];
    // Imported texts hold their line breaks as a backslash and an n.
    return {
      label: type.name,
      category: consultationCategory(type.id),
      text: type.is_health_parameters ? measuresLine(text, context) : text.replaceAll('\\n', '\n'),
    };
  });
}
