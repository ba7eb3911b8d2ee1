/*
 * Turns a patient's periodontal exams into history entries, with their summary lines, actions and
 * links. Each entry carries its exam together with the full exam before it, found once when the
 * entries are built. The summary, the open action and the compare link all use that same pair.
 */
import { Anchor, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { localMoment, parseMoment } from '#shared/dates.ts';
import type { PerioExam } from '#shared/perio/chart.ts';
import { useRequest } from '../../data/operations.ts';
import { useOpenForm } from '../../record/forms/use-forms.ts';
import type { HistoryItem, HistoryRows, RowHost } from '../../record/history/history-kind.ts';
import type { PerioOpening } from './perio-form.tsx';
import { fullExamBefore, summarizePerioExam } from './summary.ts';

interface Row {
  exam: PerioExam;
  previous: PerioExam | undefined;
}

/**
 * Returns a function that opens the exam, with or without a comparison to the previous one. The
 * exam form normally loads the patient's own exams by itself. An entry with an origin comes from a
 * colleague, so the exams are handed over here, the previous one included so that it can be
 * compared with.
 */
function useOpenExam({ record: { exam, previous }, origin }: HistoryItem<Row>, { patientId }: RowHost) {
  const openForm = useOpenForm(patientId);
  return (compare: boolean) => {
    const initialData: PerioOpening = {
      compareWithId: compare ? previous?.id : undefined,
      colleague: origin
        ? { name: origin.doctorName, exams: previous ? [exam, previous] : [exam] }
        : undefined,
    };
    return openForm('perioChart', { id: exam.id, isUpdate: true, initialData });
  };
}

export const perioRows: HistoryRows<Row> = {
  entries: ({ perioExams }, { t }) =>
    perioExams.map((exam) => {
      // Searches the whole list, and may find nothing, for instance for a patient's first exam.
      const previous = fullExamBefore(perioExams, exam.id);
      const created = parseMoment(exam.created_at);
      // examDate is a day without a time, so the time of creation is appended to order several
      // exams of one day. slice(11) cuts off the day and the separator in front of the time;
      // without a readable creation moment the entry counts as midnight.
      return {
        key: `perio-exam-${exam.id}`,
        date: `${exam.examDate} ${created ? localMoment(created).slice(11) : '00:00:00'}`,
        categories: ['PerioExams'],
        title:
          exam.examType === 'bpe'
            ? t('perioChart.bpe.short', 'Dépistage (BPE)')
            : t('perioChart.title', 'Charting parodontal'),
        lines: () => summarizePerioExam(exam, previous, t).map((text) => ({ text })),
        record: { exam, previous },
      };
    }),

  useActions(item, host) {
    const request = useRequest();
    const open = useOpenExam(item, host);
    return {
      open: () => open(false),
      delete: () => request('delete-perio-exam', { id: item.record.exam.id }),
    };
  },

  Attachment: function ExamLinks({ item, host }) {
    const { t } = useTranslation();
    const open = useOpenExam(item, host);
    const link = (label: string, compare: boolean) => (
      <Anchor component="button" type="button" inherit tabIndex={-1} onClick={() => open(compare)}>
        {label}
      </Anchor>
    );
    // Requires a full exam with an earlier full one. A screening can have a previous exam too, but
    // gets no compare link.
    const canCompare = item.record.exam.examType === 'full' && item.record.previous;
    return (
      <Text size="xs">
        {link(t('perioChart.history.open', 'Ouvrir'), false)}
        {canCompare && <> · {link(t('perioChart.history.compare', 'Comparer'), true)}</>}
      </Text>
    );
  },
};
