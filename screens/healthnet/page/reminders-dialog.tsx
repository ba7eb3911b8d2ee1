/*
 * Requests the printable letter of each row at one reminder level, joins the letters into one
 * sheet, and afterwards records them as sent. While it collects the pages, the query also sorts
 * the rows into printed and failed. The dialog takes its count and the names left out from these
 * two lists, and the marking step uses the printed one, so a row without a page is never marked.
 */
import { Alert, Text } from '@mantine/core';
import { useQuery } from '@tanstack/react-query';
import { useId } from 'react';
import { useTranslation } from 'react-i18next';
import { joinPages } from '#shared/documents/print.ts';
import { notifyError } from '../../data/notifications.ts';
import { useRequest } from '../../data/operations.ts';
import { confirm } from '../../ui/pages/confirm.tsx';
import { invoiceMarks, type ReminderLevel, reminderPapers } from '../reminder-levels.ts';
import { SheetDialog } from '../sheet-dialog.tsx';
import type { DueRow } from './invoice-rows.ts';

interface Props {
  level: ReminderLevel;
  rows: readonly DueRow[];
  onClose(): void;
}

/** All letters of one level as one print job. Only what was printed counts as sent. */
export function RemindersDialog({ level, rows, onClose }: Props) {
  const { t } = useTranslation();
  const request = useRequest();
  const paper = reminderPapers[level];
  const letters = useQuery({
    // What is paid or reminded meanwhile, at another workstation, leaves the rows, and its letter isn't printed.
    queryKey: ['healthnet-reminders', useId(), rows.map(({ key }) => key)],
    gcTime: 0,
    async queryFn() {
      const printed: DueRow[] = [];
      // Rows without an address fail from the start, and no letter is requested for them.
      const failed: DueRow[] = rows.filter(({ hasAddress }) => !hasAddress);
      const pages: string[] = [];
      // One request at a time, which keeps the pages in the order of the rows.
      for (const row of rows.filter(({ hasAddress }) => hasAddress)) {
        // An error costs only its own letter. Of three rows, one without an address and one whose
        // request fails, one is printed and two are failed.
        try {
          pages.push(
            row.kind === 'memo'
              ? (await request('get-printed-healthnet-memo', { id: row.id, paper })).html
              : await request('get-printed-invoices', { ids: [row.id], paper }),
          );
          // Stands after the await, so a row gets here only once its page has arrived.
          printed.push(row);
        } catch {
          failed.push(row);
        }
      }
      // If no letter could be made, html stays empty and the empty printed list disables the
      // sheet.
      return { html: pages.length ? joinPages(pages) : '', fileName: `Rappels ${level}`, printed, failed };
    },
  });
  const { printed = [], failed = [] } = letters.data ?? {};
  const mark = async (outcome: 'printed' | 'perhaps') => {
    const question = {
      title: t('printPanel.isPrinted', 'L’impression a-t-elle réussi ?'),
      yes: t('printPanel.markSent', 'Oui, marquer comme envoyé'),
      isHarmless: true,
    };
    // After 'printed' the rows are marked at once; after 'perhaps' the user is asked first, and a
    // no leaves the dialog open with nothing marked.
    if (outcome === 'perhaps' && !(await confirm(question))) return;
    const idsOf = (wanted: DueRow['kind']) => printed.flatMap(({ kind, id }) => (kind === wanted ? id : []));
    // A kind without rows sends no request: its length of 0 goes into Promise.all as a plain
    // value.
    const [memoIds, invoiceIds] = [idsOf('memo'), idsOf('invoice')];
    // The paper is out, so a failed mark is only reported.
    await Promise.all([
      memoIds.length && request('mark-healthnet-dunning', { ids: memoIds, step: level }),
      invoiceIds.length && request(invoiceMarks[level], { ids: invoiceIds }),
    ]).catch(notifyError);
    onClose();
  };
  return (
    <SheetDialog
      title={t('healthNet.invoices.printAll', 'Imprimer les lettres')}
      by={letters}
      isDisabled={!printed.length}
      head={
        <>
          <Text mb="lg">
            {t('healthNet.invoices.letters', {
              defaultValue_one: '{{count}} lettre',
              defaultValue_other: '{{count}} lettres',
              count: printed.length,
            })}
          </Text>
          {failed.length > 0 && (
            <Alert color="yellow" mb="lg">
              {t(
                'healthNet.invoices.printAllSkipped',
                'Pas de lettre pour {{names}}. Vérifiez leur adresse.',
                {
                  names: [...new Set(failed.map(({ patient }) => patient))].join(', '),
                },
              )}
            </Alert>
          )}
        </>
      }
      onPrinted={mark}
      onClose={onClose}
    />
  );
}
