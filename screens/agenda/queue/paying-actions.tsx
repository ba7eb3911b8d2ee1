/*
 * Gathers what is known about billing one patient's visit and offers it as rows of buttons: unpaid
 * invoices, codes already invoiced, acts, prefactures and estimates. Nothing is offered until the
 * prices, the payment settings and four reads have arrived. After that, each billing button turns
 * its source into act lines and hands them to `bill`, which calls `startQueueInvoice` of the
 * shared `billing` object. That function, not this component, decides which invoice is made of
 * them.
 */
import { Button, Group, Stack, Text } from '@mantine/core';
import type { ReactNode } from 'react';
import { useTranslation } from 'react-i18next';
import { detailedCodes } from '#shared/agenda/queue.ts';
import type { CnsCodeLine } from '#shared/billing/act-line.ts';
import { fastTextOf } from '#shared/billing/fast-text.ts';
import { readInvoiceData } from '#shared/billing/invoices/invoice-data.ts';
import type { InvoiceListStatus } from '#shared/billing/invoices/invoice-status.ts';
import { linesFrom } from '#shared/billing/line-sources.ts';
import { localDay, printedDay } from '#shared/dates.ts';
import { joined } from '#shared/documents/people.ts';
import { euros } from '#shared/money.ts';
import { linesOfFastText } from '../../billing/entry/acts/act-lines.ts';
import { usePricing, useShortcuts } from '../../billing/entry/acts/reference-data.ts';
import { TemplatesMenu } from '../../billing/entry/acts/templates-menu.tsx';
import { BillMore, useBilledVisit } from '../../billing/entry/billed-visit.tsx';
import { InvoicedCodes } from '../../billing/entry/invoiced-codes.tsx';
import { fastInvoiceTypeOf, fastInvoiceTypes } from '../../billing/entry/payment/fast-invoice-types.ts';
import { invoiceFromEstimate } from '../../billing/estimates/estimate-invoice.ts';
import { notifyError } from '../../data/notifications.ts';
import { useAnswer } from '../../data/operations.ts';
import { colon } from '../../data/text.ts';
import { usePatient } from '../../patients/current-patient.ts';
import { Failed, Loading } from '../../ui/pages/states.tsx';
import classes from './queue.module.css';
import type { QueueBilling } from './queue-billing.ts';
import type { QueueHost } from './queue-entry.tsx';

/**
 * Used as a filter value when the invoice history is opened. The unpaid rows listed in the block
 * come from `useBilledVisit` and don't pass through this list. `as const` keeps the spread strings
 * literal, so the compiler checks each against `InvoiceListStatus`.
 */
const unpaidStatuses: InvoiceListStatus[] = [
  'pid_patient_due',
  ...(['invoice_not_sent', 'invoice_sent', 'ready_for_rappel1', 'rappel1_sent'] as const),
  ...(['ready_for_rappel2', 'rappel2_sent', 'ready_for_final', 'tribunal_sent'] as const),
];

/**
 * When `readInvoiceData` returns nothing, the invoice counts as having no lines, and the labels
 * built from them can fall back to a dash or another text.
 */
const linesOf = (data: string) => readInvoiceData(data)?.lines ?? [];

interface Props {
  patientId: number;
  /** The day of the visit. */
  day: string;
  host: QueueHost;
  billing: QueueBilling;
}

/** Bills a visit with one click, and lists what the patient still owes. */
export function PayingActions({ patientId, day, host, billing }: Props) {
  const { t } = useTranslation();
  const card = usePatient(patientId);
  const visit = useBilledVisit(patientId, day);
  const { summary, prefactures, prepared, invoiced, mayBill, wantsMore, visitDay, latestInvoiceId } = visit;
  const estimates = useAnswer('queue-patient-estimations', { patientId });
  const { pricing, error: pricingError, retry } = usePricing(card.data?.insurance);
  const { frequent, templates } = useShortcuts();
  // Prices stay out of this list, because `usePricing` brings its own error and its own retry.
  const reads = [card, summary, prefactures, estimates];
  // An error of the prices comes first, then that of the first failed read in the order of the
  // list. One error is shown, however many there are.
  const error = pricingError ?? reads.find((read) => read.error)?.error;
  // One retry asks for the prices again and refetches all four reads, including those that had
  // succeeded.
  const failure = error && (
    <Failed error={error} retry={() => [retry(), reads.map((read) => read.refetch())]} />
  );
  // An error replaces the block only while something is still missing. If a later refetch fails
  // and the earlier data is still there, the rows stay and the error stands above them. The test
  // is for `undefined`, so a card answered as `null` passes and is handled next. The `data!`
  // assertions further down rely on this return.
  if (!pricing || !billing.isReady || reads.some((read) => read.data === undefined))
    return failure || <Loading height="var(--billing-height)" />;
  const patient = card.data;
  if (!patient) return <Text c="dimmed">{t('calendar.queue.cardRemoved', 'La fiche a été supprimée.')}</Text>;

  // Frequent acts, templates, prefactures, estimates and the entry by hand all end here. Resetting
  // `wantsMore` first turns the prefactures of an already invoiced visit back into plain text,
  // until more billing is asked for again. An empty array is valid and opens the entry of acts.
  const bill = (lines: CnsCodeLine[]) => {
    visit.setWantsMore(false);
    billing.startQueueInvoice(patient, lines, pricing.codes, { latestInvoiceId, visitDay });
  };
  const billText = (fastText: string) => bill(linesOfFastText(fastText, visitDay, pricing));
  // Case is ignored, and the first template with the same text gives its label. `undefined` lets
  // the caller show the raw text or the codes instead.
  const templateName = (fastText: string) =>
    templates.find(({ text }) => text.toUpperCase() === fastText.toUpperCase())?.label;
  // The lines are turned back into fast text so that they can be compared with the templates. If
  // that text equals a template's, the template's label is shown, otherwise the codes of the
  // lines.
  const nameOf = (data: string) => templateName(fastTextOf(linesOf(data))) ?? detailedCodes(linesOf(data));
  // Two printed texts are compared here, not two dates. A moment that prints as an empty text
  // becomes a dash.
  const dayLabel = (moment: string) =>
    printedDay(moment) === printedDay(localDay())
      ? t('calendar.today', 'Aujourd’hui')
      : printedDay(moment) || '—';
  // `detail` is the browser's click count: 0 from the keyboard, 1 for a single click, 2 for the
  // second click of a double one. So Enter and the first click bill, and the second click does
  // nothing. `isSaving` is true while a prefacture is being stored.
  const button = (key: string | number, label: string, onClick: () => void) => (
    <Button
      key={key}
      variant="default"
      size="compact-sm"
      disabled={billing.isSaving}
      onClick={({ detail }) => detail < 2 && onClick()}
    >
      {label}
    </Button>
  );
  const { key, french } = fastInvoiceTypes[fastInvoiceTypeOf(billing.type)].short;
  /** Stands beside the buttons, because the record's footer may prepare another kind. */
  const kind = (
    <Text size="sm" c="dimmed">
      {t(key, french)}
    </Text>
  );
  // With this setting the frequent acts, the templates and the estimates are offered. Otherwise
  // the prefactures become the buttons, and of the acts row only the entry by hand remains.
  const offersActs = billing.buttonsType === 'topCnsCodes';
  /** The prefacture of this visit is what the desk bills, in place of the acts. Its doctor only prepares it. */
  const takesPlaceOfActs = (id: number) =>
    billing.type !== 'Prefacture' && prepared.some((prefacture) => prefacture.id === id);
  // Decides whether a prefacture is a button or a plain line with its amount. Say acts are
  // offered, the type is 'Classicv2' and `prepared` holds only id 7: then 7 is a button and 5 is
  // text. With the type 'Prefacture' both are text, and if acts aren't offered both are buttons.
  // Once the visit is invoiced, both are text until `wantsMore` is set.
  const isBillable = (id: number) => (!offersActs || takesPlaceOfActs(id)) && (!invoiced || wantsMore);
  const filters = [
    { id: 'patient_id', value: patientId },
    { id: 'invoice_status', value: unpaidStatuses },
  ];

  return (
    <Stack gap="xs" className={classes.block}>
      {failure}
      {visit.unpaid.length > 0 && (
        <Row label={t('calendar.queue.unpaid', 'Factures impayées')}>
          <div>
            {visit.unpaid.map(({ id, createdAt, patientAmount, data }) => (
              <Text key={id}>
                {joined(
                  ' • ',
                  printedDay(createdAt) || '—',
                  `${euros(patientAmount)} €`,
                  detailedCodes(linesOf(data)) || '—',
                )}
              </Text>
            ))}
          </div>
          <Button
            variant="subtle"
            size="compact-sm"
            onClick={() => host.openPage('/invoices/history', { filters }).catch(notifyError)}
          >
            {t('calendar.queue.manageInvoices', 'Gestion des factures')}
          </Button>
        </Row>
      )}
      {invoiced && (
        <Row label={t('calendar.queue.invoiced', 'Déjà facturé')}>
          <InvoicedCodes codes={invoiced} />
          <BillMore {...visit} />
        </Row>
      )}
      {mayBill && (
        <Row label={t('calendar.queue.bill', 'Facturer')}>
          {offersActs &&
            frequent.map((acts) => button(acts, templateName(acts) ?? acts, () => billText(acts)))}
          {offersActs && <TemplatesMenu templates={templates} onChoose={billText} />}
          {offersActs && kind}
          <Button variant="subtle" size="compact-sm" onClick={() => bill([])}>
            {t('calendar.queue.enterActs', 'Saisir les actes')}
          </Button>
        </Row>
      )}
      {prefactures.data!.length > 0 && (
        <Row label={t('calendar.queue.prefactures', 'Préfactures')}>
          {prefactures.data!.map(({ id, created_at, data, total_amount }) =>
            isBillable(id) ? (
              button(id, `${dayLabel(created_at)}${colon()} ${nameOf(data)}`, () =>
                bill(linesFrom({ kind: 'preview', id, created_at }, linesOf(data))),
              )
            ) : (
              <Text key={id} w="100%">{`${dayLabel(created_at)}${colon()} ${euros(total_amount)} €`}</Text>
            ),
          )}
          {prefactures.data!.some(({ id }) => isBillable(id)) && !(mayBill && offersActs) && kind}
          {prepared.length > 0 && !invoiced && <BillMore {...visit} />}
        </Row>
      )}
      {mayBill && offersActs && estimates.data!.length > 0 && (
        <Row label={t('calendar.queue.estimates', 'Devis')}>
          {estimates.data!.map(({ id, created_at, data }) =>
            button(id, nameOf(data) || t('calendar.queue.estimates', 'Devis'), () => {
              // The answer's fields take the names that `invoiceFromEstimate` reads.
              const estimate = { estimation_id: id, invoice_created_at: created_at, invoice_data: data };
              // Only the act lines of the estimate are kept. The rest of the invoice is prepared
              // as for acts chosen by hand, according to the queue's own settings.
              bill(invoiceFromEstimate(patientId, estimate, visitDay).codesCNS);
            }),
          )}
        </Row>
      )}
    </Stack>
  );
}

/**
 * The label has a fixed width and doesn't shrink, so the contents of all rows start at the same
 * place. The contents take the remaining width and wrap within it.
 */
function Row({ label, children }: { label: string; children: ReactNode }) {
  return (
    <Group gap="xs" align="baseline">
      <Text fw={600} w="8.5rem" flex="none">
        {label}
      </Text>
      <Group gap="xs" align="baseline" flex="1 1 14rem">
        {children}
      </Group>
    </Group>
  );
}
