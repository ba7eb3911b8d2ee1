/*
 * Gives the words and the formatting for a file's fields, looked up by field name, so that both
 * versions of a value can be described to the user in readable form.
 */
import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import type { DescribedField } from '../ui/edit/use-record-edit.ts';
import { useFileLabels } from './labels.ts';

/** Names what two people wrote about one file. */
export function useDescribedFileField(): (field: string) => DescribedField {
  const { t } = useTranslation();
  const { labelsById } = useFileLabels();
  const fields: Record<string, DescribedField> = {
    title: { name: t('notificationsPage.fileTitle', 'Titre') },
    description: { name: t('notificationsPage.fileNote', 'Note'), hasLines: true },
    contentType: {
      name: t('notificationsPage.fileLabel', 'Type'),
      // Label ids are numbers in the map, so the value is converted first. An id without a label
      // shows as empty text.
      show: (id) => labelsById.get(Number(id))?.name ?? '',
    },
    day: { name: t('historyColumn.date', 'Date'), show: (day) => printedDay(day as string | null) },
    content: { name: t('notificationsPage.ocrText', 'Texte reconnu'), hasLines: true },
  };
  // Callers must pass one of the keys above, which the assertion takes for granted. A new editable
  // field needs its entry here.
  return (field) => fields[field]!;
}
