/*
 * Lists the patients of one day with their consultation texts and invoices, and from there opens a
 * visit, starts an invoice or prints the list. The chosen day drives the query; its rows are put
 * into readable form once and then filtered. The table, the numbers on the filter and the printed
 * sheet draw on these same rows, so they agree. Day and filter share one entry in the session
 * storage, and a change of one must write the other back.
 */
import {
  ActionIcon,
  Anchor,
  Badge,
  Button,
  Group,
  HoverCard,
  Paper,
  Table,
  Text,
  Tooltip,
  UnstyledButton,
} from '@mantine/core';
import { useSessionStorage } from '@mantine/hooks';
import {
  IconCash,
  IconChevronLeft,
  IconChevronRight,
  IconHistory,
  IconPrinter,
  IconReceipt,
} from '@tabler/icons-react';
import type { TFunction } from 'i18next';
import { type ReactNode, useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { addDays, localDay, printedDay } from '#shared/dates.ts';
import { lines } from '#shared/documents/html.ts';
import { listSheet } from '#shared/documents/list-sheet.ts';
import { fullName, joined, type PrintedDoctor } from '#shared/documents/people.ts';
import { printable } from '#shared/documents/print.ts';
import { dateInWords } from '../../data/date-words.ts';
import { useAnswer } from '../../data/operations.ts';
import { colon } from '../../data/text.ts';
import { usePatient } from '../../patients/current-patient.ts';
import { numberOf } from '../../patients/search/patient-line.tsx';
import { PatientName } from '../../patients/search/patient-name.tsx';
import { useOpenVisit } from '../../record/history/open-visit.ts';
import { Slots } from '../../shell/extensions.tsx';
import { DateField } from '../../ui/forms/date-field.tsx';
import { SegmentedControl } from '../../ui/forms/segmented-control.tsx';
import { withReadableMeasures } from '../../ui/measures-line.ts';
import { WorkspacePage } from '../../ui/pages/layouts.tsx';
import { Answered, Empty } from '../../ui/pages/states.tsx';
import { useToday } from '../../ui/today.ts';
import { useInvoicePaymentModal } from '../entry/invoice-window.tsx';
import { useNewInvoiceDialog } from '../entry/new-invoice-point.ts';
import { StatusMark, statusWords } from '../history/status-mark.tsx';
import { SheetDialog } from '../print/sheet-dialog.tsx';
import { ActCodes } from './act-codes.tsx';
import { PatientInvoicesDialog } from './patient-invoices-dialog.tsx';
import { PaymentsOfDay } from './report-dialog.tsx';
import { daySessions, type DayRow as Row } from './session-points.ts';

/** The patients of a day with their consultations and invoices. The day and the filter last as long as the window. */
export function DayOverview({ tabs }: { tabs: ReactNode }) {
  const { t } = useTranslation();
  // Null is today, also tomorrow: windows stay open overnight.
  const [{ otherDay, filter }, choose] = useSessionStorage<{ otherDay: string | null; filter: string }>({
    key: 'invoice-tracking',
    defaultValue: { otherDay: null, filter: 'all' },
    getInitialValueInEffect: false,
  });
  const today = useToday();
  // A page left on today moves on when useToday gives a new day, while a page set to another day
  // stays there.
  const day = otherDay ?? today;
  // An emptied date field gives null, which is ignored, so the page keeps its day. The current day
  // is read at the moment of the choice and stored as null: on 2024-05-10, choosing 2024-05-10
  // stores null and 2024-05-09 stores itself. The filter goes along because choose replaces the
  // whole entry.
  const setDay = (chosen: string | null) =>
    chosen && choose({ otherDay: chosen === localDay() ? null : chosen, filter });
  // Drafts are listed too, and they announce no change.
  const overview = useAnswer('get-day-consultations-invoices', { day }, { staleTime: 0 });
  // The page itself doesn't use this answer. It goes to the print dialog, where sheetOf needs the
  // doctor for the sheet.
  const doctor = useAnswer('get-doctor', {});
  const [isPrinting, setPrinting] = useState(false);
  const [isListingPayments, setListingPayments] = useState(false);
  // The patient whose invoices are listed in the dialog; null keeps it closed.
  const [listed, setListed] = useState<Row['patient'] | null>(null);
  const { openPaymentModal, paymentModal } = useInvoicePaymentModal();
  // This may give nothing. A click on the invoice button then opens the invoice window from
  // useInvoicePaymentModal, with the same patient and day.
  const openDialog = useNewInvoiceDialog();
  // Without an answer the list is empty, so the code below needs no check for it. The rewriting
  // runs again only for a new answer or another translation function, not when a dialog opens or
  // the filter changes.
  const all = useMemo(() => (overview.data?.rows ?? []).map((row) => readable(row, t)), [overview.data, t]);
  // The mark comes with the row and is not worked out here. Both lists are kept because the filter
  // shows both numbers, whichever of them is on display.
  const toInvoice = all.filter((row) => row.toInvoice);
  const rows = filter === 'all' ? all : toInvoice;
  // Until the answer is there, the filter shows "…". A zero would claim that nothing is left to
  // invoice.
  const numberIn = (list: Row[]) => (overview.data ? list.length : '…');
  const filters = [
    { value: 'all', label: t('consultationsInvoices.all', 'Tous ({{number}})', { number: numberIn(all) }) },
    {
      value: 'toInvoice',
      label: t('consultationsInvoices.toInvoice', 'À facturer ({{number}})', { number: numberIn(toInvoice) }),
    },
  ];
  // Table and paper share these headings, so their order must match the cells in PatientRow and in
  // cellsOf. The widths are used for the paper alone, and the table adds a last column without a
  // heading for its buttons.
  const columns = [
    { title: t('consultationsInvoices.time', 'Heure'), width: 13 },
    { title: t('consultationsInvoices.patient', 'Patient'), width: 38 },
    { title: t('consultationsInvoices.matricule', 'Matricule'), width: 30 },
    { title: t('consultationsInvoices.consultation', 'Consultation') },
    { title: t('consultationsInvoices.dayInvoices', 'Factures du jour'), width: 40 },
  ];
  const notSaved = t('consultationsInvoices.notSaved', 'Pas encore enregistré');
  const title = `${t('invoiceTracking.consultations', 'Consultations')} ${printedDay(day)}`;
  // Builds the paper from the filtered rows, so it lists the patients that are on the screen.
  const sheetOf = (doctor: PrintedDoctor) => {
    // A date with a time but no zone is read as local time, and noon stays within the chosen day.
    // The bare date would mean midnight UTC, which is still the day before in zones west of it.
    const written = dateInWords(new Date(`${day}T12:00`), { dateStyle: 'full' });
    const cellsOf = (row: Row) => {
      // One line for each invoice: the codes C1 and E10 become "C1+E10", followed by a dot and the
      // status in words.
      const invoices = row.invoices.map(
        ({ codes, status }) =>
          `${codes.join('+')} · ${t(statusWords[status].key, statusWords[status].french)}`,
      );
      const missing = row.toInvoice ? t('consultationsInvoices.withoutInvoice', 'Sans facture') : '';
      // Five cells in the order of columns. A change to one list needs the same change in the
      // other.
      return [
        row.time,
        fullName(row.patient),
        numberOf(row.patient),
        joined(' · ', textOf(row), row.hasDraft ? notSaved : ''),
        lines(joined('\n', ...invoices, missing)),
      ];
    };
    // Both filter labels are printed with their numbers, so the paper tells how many patients the
    // day has even when it lists only those still to invoice.
    const subtitle = joined(' · ', written, ...filters.map(({ label }) => label));
    return printable({
      title,
      sheets: [listSheet({ doctor, title, subtitle, columns, rows: rows.map(cellsOf) })],
    });
  };

  // Rows are computed above from the same answer, so the function inside Answered takes no
  // argument. An empty table has two meanings: if the day has patients, the filter hid them and
  // everything is invoiced; otherwise nothing took place that day. The dialogs are mounted only
  // while open, so each opening starts afresh.
  return (
    <WorkspacePage>
      {tabs}
      <Group gap="xs" mb="md">
        <ActionIcon
          variant="default"
          size="input-sm"
          aria-label={t('consultationsInvoices.previousDay', 'Jour précédent')}
          onClick={() => setDay(addDays(day, -1))}
        >
          <IconChevronLeft size={16} />
        </ActionIcon>
        <DateField
          means="last"
          w="8.5rem"
          aria-label={t('consultationsInvoices.date', 'Date')}
          value={day}
          onChange={setDay}
        />
        <ActionIcon
          variant="default"
          size="input-sm"
          aria-label={t('consultationsInvoices.nextDay', 'Jour suivant')}
          onClick={() => setDay(addDays(day, 1))}
        >
          <IconChevronRight size={16} />
        </ActionIcon>
        <Button variant="default" onClick={() => setDay(localDay())}>
          {t('dashboard.today', 'Aujourd’hui')}
        </Button>
        <SegmentedControl
          ml="auto"
          data={filters}
          value={filter}
          onChange={(filter) => choose({ otherDay, filter })}
        />
        <Button
          variant="default"
          leftSection={<IconCash size={16} />}
          onClick={() => setListingPayments(true)}
        >
          {t('dashboard.paymentHistory', 'Paiements')}
        </Button>
        <Button
          variant="default"
          leftSection={<IconPrinter size={16} />}
          disabled={!rows.length}
          onClick={() => setPrinting(true)}
        >
          {t('commonButtons.print', 'Imprimer')}
        </Button>
      </Group>
      <Answered by={overview}>
        {() =>
          rows.length ? (
            <Paper>
              <Table>
                <Table.Thead>
                  <Table.Tr>
                    {columns.map(({ title }) => (
                      <Table.Th key={title}>{title}</Table.Th>
                    ))}
                    <Table.Td />
                  </Table.Tr>
                </Table.Thead>
                <Table.Tbody>
                  {rows.map((row) => (
                    <PatientRow
                      key={row.patient.id}
                      row={row}
                      onList={() => setListed(row.patient)}
                      onInvoice={() =>
                        openDialog
                          ? openDialog(row.patient.id, day)
                          : openPaymentModal({
                              flow: 'invoice',
                              state: { patientId: row.patient.id, visitDay: day },
                            })
                      }
                    />
                  ))}
                </Table.Tbody>
              </Table>
            </Paper>
          ) : (
            <Empty>
              {all.length
                ? t('consultationsInvoices.allInvoiced', 'Tout est facturé.')
                : t('consultationsInvoices.noConsultations', 'Ni consultation ni facture ce jour-là.')}
            </Empty>
          )
        }
      </Answered>
      {isPrinting && (
        <SheetDialog title={title} by={doctor} htmlOf={sheetOf} onClose={() => setPrinting(false)} />
      )}
      {listed && <PatientInvoicesDialog patient={listed} day={day} onClose={() => setListed(null)} />}
      {isListingPayments && <PaymentsOfDay day={day} onClose={() => setListingPayments(false)} />}
      {paymentModal}
    </WorkspacePage>
  );
}

function PatientRow({ row, onList, onInvoice }: { row: Row; onList(): void; onInvoice(): void }) {
  const { t } = useTranslation();
  // A click on the name passes the first consultation of the day, or no id if there is none. The
  // link for an unsaved draft passes the patient alone.
  const openVisit = useOpenVisit();
  const { patient, consultations, invoices, courseSessions } = row;
  // A course is billed as a whole, on its own fee note.
  const toInvoice = row.toInvoice && !courseSessions;
  // The full text for the hint over the shortened cell. Visits are separated by an empty line, and
  // each starts with its time only if there are several; a single visit would just repeat the time
  // in the first column. The hint's pre-line style is what keeps these line breaks visible.
  const inFull = consultations
    .map(({ time, blocks }) =>
      joined(
        '\n',
        consultations.length > 1 ? time : '',
        ...blocks.map(({ label, text }) => `${label}${colon()} ${text}`),
      ),
    )
    .join('\n\n');
  // These buttons show only an icon, so the same words serve as hint and as name for screen
  // readers.
  const newInvoice = t('headers.invoiceStep1', 'Nouvelle facture');
  const history = t('appShellPatientFooter.invoiceHistory', 'Ses factures');
  // The red background follows the mark of the row itself, so a course day marked for invoicing is
  // red too, while the badge and the invoice button follow the narrower toInvoice. In the
  // consultation cell, the dash appears only when there is neither text nor draft; a draft without
  // text shows just its link.
  return (
    <Table.Tr bg={row.toInvoice ? 'var(--mantine-color-red-light)' : undefined}>
      <Table.Td>{row.time}</Table.Td>
      {/* A long name gives way instead of widening the table. */}
      <Table.Td role="rowheader" w="28%" maw={0}>
        <HoverCard position="bottom-start" openDelay={300}>
          <HoverCard.Target>
            <Anchor
              component="button"
              type="button"
              ta="start"
              maw="100%"
              onClick={() => openVisit(patient.id, consultations[0]?.id)}
            >
              <PatientName surname={patient.surname} fullName={fullName(patient)} firstName={patient.name} />
            </Anchor>
          </HoverCard.Target>
          <HoverCard.Dropdown>
            <PatientCard id={patient.id} />
          </HoverCard.Dropdown>
        </HoverCard>
      </Table.Td>
      <Table.Td style={{ whiteSpace: 'nowrap' }}>{numberOf(patient)}</Table.Td>
      <Table.Td w="20%">
        {(textOf(row) || !row.hasDraft) && (
          <Tooltip
            label={inFull}
            disabled={!textOf(row)}
            multiline
            maw="32rem"
            openDelay={300}
            style={{ whiteSpace: 'pre-line' }}
          >
            <Text lineClamp={2} c={textOf(row) ? undefined : 'dimmed'}>
              {textOf(row) || '—'}
            </Text>
          </Tooltip>
        )}
        {row.hasDraft && (
          <Anchor component="button" type="button" ta="start" onClick={() => openVisit(patient.id)}>
            {t('consultationsInvoices.notSaved', 'Pas encore enregistré')}
          </Anchor>
        )}
      </Table.Td>
      <Table.Td>
        {courseSessions && (
          <Slots point={daySessions} props={{ patientId: patient.id, sessions: courseSessions }} />
        )}
        {invoices.map(({ key, codes, status }) => (
          <UnstyledButton key={key} display="block" fz="inherit" onClick={onList}>
            <Group component="span" gap="0 var(--mantine-spacing-sm)">
              <b>
                <ActCodes codes={codes} />
              </b>
              <StatusMark status={status} />
            </Group>
          </UnstyledButton>
        ))}
        {toInvoice && (
          <Badge color="red" variant="light" bg="var(--surface)">
            {t('consultationsInvoices.withoutInvoice', 'Sans facture')}
          </Badge>
        )}
      </Table.Td>
      <Table.Td>
        <Group gap="xs" justify="end" wrap="nowrap">
          {toInvoice && (
            <ActionIcon variant="light" aria-label={newInvoice} title={newInvoice} onClick={onInvoice}>
              <IconReceipt size={16} />
            </ActionIcon>
          )}
          <ActionIcon variant="subtle" aria-label={history} title={history} onClick={onList}>
            <IconHistory size={16} />
          </ActionIcon>
        </Group>
      </Table.Td>
    </Table.Tr>
  );
}

/** Who the patient is and how to reach him. It loads when the hover card opens. */
function PatientCard({ id }: { id: number }) {
  // The query belongs in this component and not in PatientRow, where it would run for each patient
  // of the day as soon as the table is drawn. If the answer holds no patient, the card stays
  // empty.
  return (
    <Answered by={usePatient(id)}>
      {(card) =>
        card && (
          <>
            <PatientName surname={card.surname} fullName={fullName(card)} firstName={card.name} />
            <Text c="dimmed" style={{ whiteSpace: 'pre-line' }}>
              {joined(
                '\n',
                joined(' · ', numberOf(card), card.insurance),
                joined(', ', card.house_number, card.address),
                joined(' ', card.postal_code, card.city),
                card.phone,
                card.email,
              )}
            </Text>
          </>
        )
      }
    </Answered>
  );
}

/** The same with its stored measures in words, for the table, its hint and the paper. */
const readable = (row: Row, t: TFunction): Row => ({
  ...row,
  consultations: row.consultations.map((consultation) => ({
    ...consultation,
    blocks: consultation.blocks.flatMap((block) => {
      // An empty list makes flatMap drop the block, so a block without readable text leaves no
      // bare label in the hint: of three blocks with one empty, two remain. The consultation stays
      // even without blocks, because its id is still needed to open the visit. Copies are made
      // throughout, so the received answer stays unchanged.
      const text = withReadableMeasures(block.text, t);
      return text ? { ...block, text } : [];
    }),
  })),
});

/**
 * Joins the texts of the whole day without labels: blocks a and b of one visit and c of the next
 * give "a · b · c". With no blocks the result is empty, which PatientRow uses as its test for
 * showing a dash or turning off the hint. It expects rows that have been through readable;
 * otherwise the measures appear as stored.
 */
const textOf = ({ consultations }: Row) =>
  consultations.flatMap(({ blocks }) => blocks.map(({ text }) => text)).join(' · ');
