/*
 * Describes to the record's history how letters are listed and what can be done with them. Letters
 * are the texts that carry the is_letter flag, and ticking and the other actions are borrowed from
 * the rows of ordinary texts. Printing alone is replaced: it opens a dialog for the stored letter.
 */
import { recipientLines, recipientsOf } from '#shared/letters/letter.ts';
import { type TextEntry, withLineBreaks } from '#shared/prescriptions/prescription.ts';
import { useIssuerContext } from '../../documents/issuer-context.ts';
import { marksOf } from '../../prescriptions/history/row-parts.tsx';
import { textRows } from '../../prescriptions/history/rows.tsx';
import type { HistoryRows } from '../../record/history/history-kind.ts';
import { LETTERS } from '../categories.ts';

/** A letter is ticked, edited and deleted like any text; only its print differs. */
export const letterRows: HistoryRows<TextEntry> = {
  entries: ({ texts }, { t, letterPreviewChars }) =>
    Object.values(texts)
      .filter(({ is_letter }) => is_letter)
      .map((letter) => {
        // Takes only the first line of each recipient. Without doctors the result is an empty
        // string, and the row then gets no mark for recipients.
        const names = recipientsOf(letter)
          .doctors.map((doctor) => recipientLines(doctor)[0])
          .join(', ');
        return {
          key: `text-${letter.id}`,
          date: letter.created_at,
          categories: [LETTERS],
          title: t('printOrdonnanceModal.letter', 'Lettre'),
          marks: [...(names ? [t('letterRow.to', 'à {{names}}', { names })] : []), ...marksOf(letter, t)],
          previewChars: letterPreviewChars,
          lines: () => letter.list.map((line) => ({ text: withLineBreaks(line) })),
          document: { kind: 'letters', id: letter.id },
          record: letter,
        };
      }),
  Tick: textRows.Tick,
  useActions(item, host) {
    const readContext = useIssuerContext(item, item.record.patient_id);
    return {
      ...textRows.useActions(item, host),
      // Stands after the spread so that it wins over the print action of ordinary texts. The
      // dialog's code is loaded only now, at the same time as the context, and the dialog opens
      // when both are there.
      async print() {
        const [context, { StoredLetterDialog }] = await Promise.all([
          readContext(),
          import('./letter-dialog.tsx'),
        ]);
        host.openDialog((close) => (
          <StoredLetterDialog entry={item.record} context={context} onClose={close} />
        ));
      },
    };
  },
};
