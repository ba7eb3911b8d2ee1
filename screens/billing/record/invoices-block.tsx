/*
 * Shows a patient's invoices and estimates as one scrolling list. The practice's answer and the
 * colleagues' invoices are merged and normalised first, then handed to a virtualised list that
 * renders the rows near the visible part. Each row prints a header with day and total, a detail
 * line where there is something to say, and its acts. An act is told the invoice's day, so that it
 * can mention its own when that differs.
 */
import { Badge, Skeleton, Stack, Text, Tooltip } from '@mantine/core';
import { useVirtualizer } from '@tanstack/react-virtual';
import { useEffect, useMemo, useRef } from 'react';
import { useTranslation } from 'react-i18next';
import {
  normalizePatientInvoiceOverview,
  type PatientInvoice,
  type PatientInvoiceLine,
} from '#shared/billing/invoices/patient-invoices.ts';
import { localDay, parseMoment, printedDay } from '#shared/dates.ts';
import { joined } from '#shared/documents/people.ts';
import { useAnswer } from '../../data/operations.ts';
import type { BlockProps } from '../../record/extension-points.ts';
import { Block } from '../../record/page/block.tsx';
import { ReadFailure } from '../../record/page/read-failure.tsx';
import { useColleagueInvoices } from '../../record/store/history.ts';
import { shownAmount } from '../history/amounts.ts';
import classes from './invoices-block.module.css';

/** The patient's invoices and estimates at all doctors of the practice, newest first. */
export function InvoicesBlock({ patientId }: BlockProps) {
  const { t } = useTranslation();
  const own = useAnswer('get-invoices-by-patient', { patientId });
  const remote = useColleagueInvoices(patientId);
  // A failed or pending read counts as an empty list here, so colleagues' invoices can still stand
  // under the error message. The memo keeps the same array until one of the two sources changes.
  const invoices = useMemo(
    () => normalizePatientInvoiceOverview([...(own.data ?? []), ...remote]),
    [own.data, remote],
  );
  const title = t('invoicesBlock.title', 'Factures');
  // The skeletons depend on the own read alone, even if colleagues' invoices are there already.
  // "Aucune facture" is held back after an error, since an unread list is not known to be empty.
  return (
    <Block title={title}>
      {own.error && (
        <ReadFailure
          message={t('invoicesBlock.loadError', 'Impossible de charger les factures.')}
          retry={own.refetch}
        />
      )}
      {own.isPending ? (
        <Stack gap="sm" pt="xs">
          {[1, 2, 3].map((key) => (
            <Skeleton key={key} h="2.5rem" />
          ))}
        </Stack>
      ) : invoices.length > 0 ? (
        <InvoiceList invoices={invoices} />
      ) : (
        !own.error && <Text c="dimmed">{t('invoicesBlock.empty', 'Aucune facture')}</Text>
      )}
    </Block>
  );
}

function InvoiceList({ invoices }: { invoices: PatientInvoice[] }) {
  const scroller = useRef<HTMLDivElement>(null);
  const list = useVirtualizer({
    count: invoices.length,
    getScrollElement: () => scroller.current,
    getItemKey: (index) => invoices[index]!.key,
    // A first guess in pixels, replaced once `measureElement` has seen the real row. It follows
    // the markup of `Invoice`: an estimate with three acts gives 32 + 3 × 19 + 19 = 108. Keep both
    // in step, or the scrollbar jumps as rows get measured.
    estimateSize: (index) => {
      const { lines, kind, doctorName } = invoices[index]!;
      return 32 + 19 * lines.length + (kind === 'devis' || doctorName ? 19 : 0);
    },
    overscan: 6,
  });
  const newest = invoices[0]?.key;
  // Back to the top when another invoice comes first, but not when something changes further down.
  useEffect(() => void scroller.current?.scrollTo({ top: 0 }), [newest]);
  return (
    <div ref={scroller} className={classes.scroller}>
      <ul style={{ height: list.getTotalSize() }}>
        {list.getVirtualItems().map(({ index, key, start }) => (
          <li key={key} ref={list.measureElement} data-index={index} style={{ translate: `0 ${start}px` }}>
            <Invoice invoice={invoices[index]!} />
          </li>
        ))}
      </ul>
    </div>
  );
}

function Invoice({
  invoice: { kind, type, createdAt, doctorName, totalCents, lines },
}: {
  invoice: PatientInvoice;
}) {
  const { t } = useTranslation();
  const created = parseMoment(createdAt);
  // A moment that cannot be parsed falls back to its first ten characters: '2024-03-05 xx' gives
  // '2024-03-05'.
  const day = created ? localDay(created) : createdAt.slice(0, 10);
  return (
    <>
      <div className={classes.line}>
        <b>{printedDay(day)}</b>
        {kind === 'invoice' && type && type !== 'Classique' && (
          <Badge size="xs" px="xs">
            {type}
          </Badge>
        )}
        <b className={classes.amount}>{shownAmount(totalCents)} €</b>
      </div>
      {(kind === 'devis' || doctorName) && (
        <div className={classes.line} data-detail>
          {kind === 'devis' && (
            <Badge size="sm" color="gray">
              {t('invoicesBlock.devis', 'Devis')}
            </Badge>
          )}
          <span>{doctorName}</span>
        </div>
      )}
      {lines.map((line, index) => (
        <Act key={index} line={line} invoiceDay={day} />
      ))}
    </>
  );
}

function Act({ line, invoiceDay }: { line: PatientInvoiceLine; invoiceDay: string }) {
  const { t } = useTranslation();
  // Both days are compared as strings, so they must have the same format. An act without a date,
  // or done on the invoice's day, adds nothing to the tooltip.
  const otherDay =
    line.date && line.date !== invoiceDay
      ? t('invoicesBlock.serviceDate', 'Acte du {{date}}', { date: printedDay(line.date) })
      : null;
  // An empty code also gives way to the description, hence `||` and not `??`. With a count of 2
  // the name 'A' is shown as 'A ×2'; a count of 1 is left out.
  const name = line.code || line.description;
  const details = joined('\n', line.description, otherDay);
  return (
    <Tooltip
      label={details}
      disabled={!details}
      position="left"
      multiline
      maw={280}
      style={{ whiteSpace: 'pre-line' }}
    >
      <div className={classes.line} data-detail>
        <span>{line.count > 1 ? `${name} ×${line.count}` : name}</span>
        <span>{joined(' ', line.tooth, line.face)}</span>
        <span className={classes.amount}>{shownAmount(line.amount)} €</span>
      </div>
    </Tooltip>
  );
}
