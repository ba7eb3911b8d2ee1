/*
 * Lists the files exchanged with the CNS and opens the matching dialog when a row is chosen. The
 * caller hands over the files already loaded, so the table gets them as a finished answer with no
 * error and a refetch that does nothing. A file with a period is treated as a month's billing
 * file, in the column that says what it is about as well as on opening; one without is tied to a
 * patient.
 */
import { Badge } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import type { HealthNetFile } from '#shared/healthnet/records.ts';
import { DataTable } from '../../ui/lists/data-table.tsx';
import { Empty } from '../../ui/pages/states.tsx';
import { openHealthNetModal } from '../modals.ts';
import { monthName } from '../names.ts';

/** A request leads to its patient's prescription, if that is still there. */
type ExchangedFile = HealthNetFile & { patientId?: number };

/**
 * A row that has neither a period nor both ids does nothing when opened.
 */
function open({ id, period, ordonnanceId, patientId }: ExchangedFile): void {
  // The period is tested first, so a file that has one opens as a billing file even if it also
  // carries a prescription's id.
  if (period) openHealthNetModal('file', { fileId: id });
  else if (ordonnanceId && patientId)
    openHealthNetModal('ordonnance', { patientId, ordonnanceId, tab: 'reponse' });
}

/** Requests and billing files, with the CNS's replies. */
export function ExchangedFiles({ files }: { files: readonly ExchangedFile[] }) {
  const { t } = useTranslation();
  // Files in the error state are left out, so if there are no others the table counts as empty and
  // shows its empty text.
  const exchanged = files.filter(({ state }) => state !== 'error');
  return (
    <DataTable
      label={t('healthNet.connection.files', 'Fichiers échangés')}
      rows={{ data: exchanged, error: null, isFetching: false, refetch: () => {} }}
      keyOf={({ id }) => id}
      onOpen={open}
      empty={<Empty>{t('healthNet.connection.noFiles', 'Rien n’a encore été échangé.')}</Empty>}
      columns={[
        {
          title: t('healthNet.sessions.date', 'Date'),
          width: '7rem',
          // A file still waiting has no sending date and falls back to its reply, then to its
          // creation.
          value: ({ sentAt, replyAt, createdAt }) => sentAt ?? replyAt ?? createdAt,
          // Keep the same fallback order as in value, or the day shown will differ from the one
          // the column works with.
          show: ({ sentAt, replyAt, createdAt }) => printedDay(sentAt ?? replyAt ?? createdAt),
        },
        { title: t('healthNet.files.kind', 'Type'), width: '7rem', value: ({ kind }) => kind },
        {
          title: t('healthNet.files.about', 'Concerne'),
          value: ({ period, patientName }) => (period ? monthName(period) : patientName),
        },
        { title: t('healthNet.files.name', 'Fichier'), value: ({ name }) => name },
        {
          title: t('healthNet.files.state', 'État'),
          width: '9rem',
          value: ({ state }) => state,
          // Just the queued state gets a badge. For another state this yields false, which React
          // draws as an empty cell.
          show: ({ state }) =>
            state === 'queued' && (
              <Badge variant="light" color="gray">
                {t('healthNet.status.queued', 'En attente d’envoi')}
              </Badge>
            ),
        },
      ]}
    />
  );
}
