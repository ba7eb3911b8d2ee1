/*
 * Lists the certificates of a chosen period, counts them by state and kind, and opens the stored
 * answer to each. The two dates are the input of the report request, and its rows feed both the
 * counters and the table. A single `answer` state drives the dialog, whether it is opened from a
 * row or from its button. A separate button moves old PDFs out of the stored answers and then has
 * the report read again.
 */
import { Badge, Button, Code, Group, Text } from '@mantine/core';
import dayjs from 'dayjs';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { localDay, printedDay, printedMoment } from '#shared/dates.ts';
import { patientNameOf } from '#shared/documents/people.ts';
import { parseJson } from '#shared/json.ts';
import { formatMatricule } from '#shared/patients/matricule.ts';
import { notifySuccess, notifyWarning } from '../data/notifications.ts';
import { type AnswerOf, useAction, useAnswer } from '../data/operations.ts';
import { PatientName } from '../patients/search/patient-name.tsx';
import { DateField } from '../ui/forms/date-field.tsx';
import { type Column, DataTable } from '../ui/lists/data-table.tsx';
import { Dialog } from '../ui/pages/dialog.tsx';
import { ListPage } from '../ui/pages/layouts.tsx';
import { Empty } from '../ui/pages/states.tsx';

type Row = AnswerOf<'get-cns-exchange-report'>[number];

/** The certificates that were sent to the CNS in a period, with its answers. */
export function CnsExchangeReportPage() {
  const { t } = useTranslation();
  // Computed once, on the first render. Day.js shortens the day to fit the earlier month: from 31
  // March it goes back to the last day of February. The state becomes null when the field is
  // cleared.
  const [startDate, setStart] = useState<string | null>(() =>
    dayjs().subtract(1, 'month').format('YYYY-MM-DD'),
  );
  const [endDate, setEnd] = useState<string | null>(() => localDay());
  // The raw text of the answer on display; null means that the dialog is closed. Opening a row
  // without an answer sets null and so shows nothing.
  const [answer, setAnswer] = useState<string | null>(null);
  const report = useAnswer('get-cns-exchange-report', { startDate, endDate });
  // Used for the labels in the type column and, entry by entry, for the counters, so a new kind
  // added here gets its own counter too.
  const kinds = {
    DMCMAL: t('cnsReport.sickLeave', 'Incapacité de travail'),
    DMCRF: t('cnsReport.familyLeave', 'Congé familial'),
    DMCMAT: t('cnsReport.maternityLeave', 'Congé de maternité'),
  };
  // Each entry pairs a label with a test that `filter` applies to the whole report. A certificate
  // with both `sent_at` and `revoked_at` counts as revoked and not as sent. One with neither
  // counts only in the total and under its kind, so sent plus revoked can be less than the total.
  // The labels also serve as React keys and must differ.
  const counters: [label: string, counts: (row: Row) => unknown, colour?: string][] = [
    [t('cnsReport.total', 'Total'), () => true],
    [t('cnsReport.sentCount', 'Envoyés'), (row) => row.sent_at && !row.revoked_at, 'green'],
    [t('cnsReport.revokedCount', 'Annulés'), (row) => row.revoked_at, 'red'],
    ...Object.entries(kinds).map(([type, label]): [string, (row: Row) => boolean] => [
      label,
      (row) => row.type === type,
    ]),
  ];

  const moment = (at: string | null) => (at ? printedMoment(at) : '-');
  // Looks at `revoked_at` first, since a revoked certificate can still carry its `sent_at` and
  // would otherwise appear as sent.
  const statusOf = ({ revoked_at, sent_at }: Row) => {
    if (revoked_at) return { label: t('cnsReport.revoked', 'Annulé'), colour: 'red' };
    return sent_at
      ? { label: t('cnsReport.sent', 'Envoyé'), colour: 'green' }
      : { label: 'N/A', colour: 'gray' };
  };
  // For maternity leave, `start_date` is the expected day of birth, so it is printed as a single
  // date. All other rows show a range, in which a day that prints as nothing becomes "-"; with
  // both days blank the cell reads "- - -".
  const periodOf = ({ type, start_date, end_date }: Row) =>
    type === 'DMCMAT' && start_date
      ? t('cnsReport.dueDate', 'Accouchement prévu le {{day}}', { day: printedDay(start_date) })
      : [start_date, end_date].map((day) => printedDay(day) || '-').join(' - ');
  // Gives a column the same function for its cell and its filter, so that the user filters by the
  // text that is on screen.
  const filtered = (show: (row: Row) => string) => ({ show, filterBy: show });
  const columns: Column<Row>[] = [
    {
      title: t('cnsReport.date', 'Date'),
      width: '9rem',
      // The stored time, while the cell and the filter use its printed form.
      value: (row) => row.created_at,
      ...filtered((row) => moment(row.created_at)),
    },
    {
      title: t('cnsReport.type', 'Type'),
      width: '9.75rem',
      // The translated label and not the code, so that the value agrees with what the cell shows.
      value: (row) => kinds[row.type],
      ...filtered((row) => kinds[row.type]),
    },
    {
      title: t('cnsReport.patient', 'Patient'),
      isName: true,
      value: patientNameOf,
      // The filter gets the matricule as it is stored, whereas the cell prints it through
      // `formatMatricule`.
      filterBy: (row) => `${patientNameOf(row)} ${row.patient_matricule}`,
      show: (row) => (
        <>
          <PatientName
            surname={row.patient_surname}
            fullName={patientNameOf(row)}
            firstName={row.patient_name}
          />{' '}
          <Text span c="dimmed">
            {formatMatricule(row.patient_matricule)}
          </Text>
        </>
      ),
    },
    {
      title: t('cnsReport.period', 'Période'),
      width: '12.5rem',
      // The bare start date, also for maternity leave, where the cell shows a sentence instead of
      // a range.
      value: (row) => row.start_date,
      ...filtered(periodOf),
    },
    {
      title: t('cnsReport.status', 'Statut'),
      width: '6.75rem',
      value: (row) => statusOf(row).label,
      filterBy: (row) => statusOf(row).label,
      show: (row) => (
        <Badge variant="light" color={statusOf(row).colour}>
          {statusOf(row).label}
        </Badge>
      ),
    },
    {
      title: t('cnsReport.documentId', 'Identifiant CNS'),
      // On a laptop, the patient's name gets the room first.
      width: 'clamp(8.5rem, 50cqw - 27rem, 22rem)',
      room: 'medium',
      value: (row) => row.identifiant_externe_document,
      filterBy: (row) => row.identifiant_externe_document,
      show: (row) => <Code>{row.identifiant_externe_document}</Code>,
    },
    {
      title: t('cnsReport.revokedAt', 'Annulé le'),
      width: '9.5rem',
      room: 'wide',
      // Stays null for a certificate that wasn't revoked; `moment` turns that into "-" for the
      // cell and the filter.
      value: (row) => row.revoked_at,
      ...filtered((row) => moment(row.revoked_at)),
    },
    {
      title: t('cnsReport.details', 'Détails'),
      width: '6.25rem',
      value: () => null,
      // The button is left out of the tab order because opening the row shows the same answer.
      // Rows without an answer get no button.
      show: (row) =>
        row.cns_response && (
          <Button
            variant="subtle"
            size="compact-sm"
            tabIndex={-1}
            onClick={() => setAnswer(row.cns_response)}
          >
            {t('cnsReport.show', 'Voir')}
          </Button>
        ),
    },
  ];

  // The counters show "…" until the report has arrived. The table's keys join type and id, so
  // certificates of different types may share an id. In the dialog, an answer that `parseJson`
  // turns into undefined is shown as its raw text, because `JSON.stringify` then returns undefined
  // as well.
  return (
    <ListPage
      actions={
        <>
          <MoveLegacyPdfs onMoved={report.refetch} />
          <DateField
            means="last"
            w="8.5rem"
            aria-label={t('cnsReport.from', 'Du')}
            value={startDate}
            onChange={setStart}
          />
          <DateField
            means="lastOrSoon"
            w="8.5rem"
            after={startDate ?? undefined}
            aria-label={t('cnsReport.until', 'Au')}
            value={endDate}
            onChange={setEnd}
          />
          <Button variant="default" loading={report.isRefetching} onClick={() => report.refetch()}>
            {t('cnsReport.refresh', 'Actualiser')}
          </Button>
        </>
      }
      toolbar={
        <Group gap="lg">
          {counters.map(([label, counts, colour]) => (
            <Text key={label}>
              {label}{' '}
              <Text span fw={600} c={colour && `var(--mantine-color-${colour}-light-color)`}>
                {report.data?.filter(counts).length ?? '…'}
              </Text>
            </Text>
          ))}
        </Group>
      }
    >
      <DataTable
        label={t('cnsReport.title', 'Rapport CIT CNS')}
        rows={report}
        columns={columns}
        keyOf={({ type, id }) => `${type} ${id}`}
        minWidth="56rem"
        onOpen={(row) => setAnswer(row.cns_response)}
        empty={
          <Empty>
            {t('cnsReport.empty', 'Aucun certificat n’a été transmis à la CNS dans cette période.')}
          </Empty>
        }
      />
      <Dialog
        opened={answer !== null}
        onClose={() => setAnswer(null)}
        size="form"
        title={t('cnsReport.answer', 'Réponse CNS')}
      >
        <Code block style={{ whiteSpace: 'pre-wrap', overflowWrap: 'anywhere' }}>
          {JSON.stringify(parseJson(answer), null, 2) ?? answer}
        </Code>
      </Dialog>
    </ListPage>
  );
}

/** Shown while certificates still hold the CNS's PDFs inside their stored answers. */
function MoveLegacyPdfs({ onMoved }: { onMoved(): unknown }) {
  const { t } = useTranslation();
  const legacy = useAnswer('count-legacy-cns-pdfs', {});
  // Reports the result in one message. With 12 moved, 0 already in the dossier and 1 left, it has
  // two sentences and appears as a warning.
  const move = useAction('move-legacy-cns-pdfs', {
    onSuccess: ({ moved, alreadyInDossier, leftInTable }) => {
      // A count of zero is falsy and takes its sentence out of the message.
      const lines = [
        moved && t('cnsReport.moved', '{{n}} PDF transféré(s) dans les dossiers des patients.', { n: moved }),
        alreadyInDossier &&
          t('cnsReport.alreadyMoved', '{{n}} déjà dans le dossier : la copie a été retirée de la table.', {
            n: alreadyInDossier,
          }),
        leftInTable &&
          t(
            'cnsReport.left',
            '{{n}} laissé(s) dans la table : sans patient ni identifiant CNS, ou PDF illisible.',
            { n: leftInTable },
          ),
      ];
      // If all three counts are zero, the joined text is empty and the fallback is used.
      const message =
        lines.filter(Boolean).join(' ') ||
        t('cnsReport.nothingToMove', 'Aucun ancien PDF CNS dans les tables.');
      (leftInTable ? notifyWarning : notifySuccess)(message);
      // Reads the count and the report again, as both may have changed. The promise is returned so
      // that the caller of this handler can wait for both.
      return Promise.all([legacy.refetch(), onMoved()]);
    },
  });
  // Hides the button while the count is still unknown, and also when it is zero.
  if (!legacy.data) return null;
  return (
    <Button variant="light" loading={move.isPending} onClick={() => move.mutate({})}>
      {t('cnsReport.move', 'Transférer les anciens PDF CNS dans les dossiers ({{n}})', { n: legacy.data })}
    </Button>
  );
}
