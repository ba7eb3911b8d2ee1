import { Button, Text } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { detailedCodes } from '#shared/agenda/queue.ts';
import type { CnsCodeLine } from '#shared/billing/act-line.ts';
import { readInvoiceData } from '#shared/billing/invoices/invoice-data.ts';
import { dayOfMoment, localDay, printedDay } from '#shared/dates.ts';
import { fetchAnswer, useAnswer } from '../../data/operations.ts';
import { useToday } from '../../ui/today.ts';
import { InvoicedCodes } from './invoiced-codes.tsx';

export type BilledVisit = ReturnType<typeof useBilledVisit>;

/**
 * What has been billed or prepared for a patient's visit, today's by default. Billing more takes a second click, so that
 * one visit isn't billed twice.
 */
export function useBilledVisit(patientId: number | null, day?: string) {
  const today = useToday();
  const visitDay = day && day < today ? day : today;
  const [wantedBy, setWantedBy] = useState<number | null>(null);
  const wantsMore = wantedBy !== null && wantedBy === patientId;
  const options = { enabled: !!patientId };
  const summary = useAnswer('queue-patient-summaries', { ids: [patientId ?? 0], since: visitDay }, options);
  const prefactures = useAnswer('queue-patient-prefactures', { patientId: patientId ?? 0 }, options);
  const card = summary.data?.[0];
  const prepared = prefactures.data?.filter(({ created_at }) => dayOfMoment(created_at) >= visitDay) ?? [];
  return {
    ...{ visitDay, summary, prefactures, prepared, wantsMore },
    setWantsMore: (wants: boolean) => setWantedBy(wants ? patientId : null),
    isReady: !!summary.data && !!prefactures.data,
    unpaid: card?.unpaidInvoices ?? [],
    invoiced: card?.invoicedCodes,
    /** The newest invoice that the user can know of. The write refuses if the patient has got another since. */
    latestInvoiceId: card?.latestInvoiceId,
    mayBill: !(card?.invoicedCodes || prepared.length) || wantsMore,
  };
}

/** Asks anew, as acts are begun, for the same invoice id and for the day of the visit that they are of. */
export async function fetchVisit(patientId: number, doctor: string | undefined) {
  const input = { ids: [patientId] };
  const [card] = await fetchAnswer('queue-patient-summaries', input, doctor, { staleTime: 0 });
  return { latestInvoiceId: card?.latestInvoiceId, visitDay: card?.visitDay ?? localDay() };
}

interface BilledSinceProps {
  patientId: number;
  day: string;
  /** The acts that come from pre-invoices. Several of them may be billed one after the other. */
  prepared: readonly CnsCodeLine[];
}

/**
 * Warns where an earlier day's visit is billed: what was billed since then may be the same one. A second invoice of
 * today is usual, unless a pre-invoice repeats an act.
 */
export function BilledSince({ patientId, day, prepared }: BilledSinceProps) {
  const { t } = useTranslation();
  const today = useToday();
  const preparedDays = prepared.flatMap(({ dateOfService }) => dateOfService || []);
  const days = [...new Set([day, ...preparedDays])].sort();
  const since = days[0]!;
  const isEarlier = since < today;
  const input = { ids: [patientId], since, actDays: since < day || !isEarlier ? days : undefined };
  const enabled = isEarlier || prepared.length > 0;
  const billed = useAnswer('queue-patient-summaries', input, { enabled }).data?.[0]?.invoicedCodes;
  const isRepeated = ({ code }: { code: string }) =>
    prepared.some((line) => line.code.toUpperCase() === code.toUpperCase());
  const codes = isEarlier ? billed : billed?.filter(isRepeated);
  if (!enabled || !codes?.length) return null;
  const listed = codes
    .map(({ code, quantity }) => (quantity > 1 ? `${code} ×${quantity}` : code))
    .join(' • ');
  return (
    <Text c="var(--mantine-color-orange-text)" role="status">
      {t('billedVisit.since', 'Déjà facturé depuis le {{day}} : {{codes}}', {
        day: printedDay(since),
        codes: listed,
      })}
    </Text>
  );
}

/** Shows the acts to bill a second time. */
export function BillMore({ wantsMore, setWantsMore }: BilledVisit) {
  const { t } = useTranslation();
  return (
    <Button
      variant="subtle"
      size="compact-sm"
      aria-expanded={wantsMore}
      onClick={() => setWantsMore(!wantsMore)}
    >
      {t('calendar.queue.billMore', 'Facturer autre chose')}
    </Button>
  );
}

/** Takes the place of the acts once the visit is billed or prepared. */
export function BilledVisitNote(visit: BilledVisit) {
  const { t } = useTranslation();
  const codes = visit.prepared.map(({ data }) => detailedCodes(readInvoiceData(data)?.lines ?? []));
  return (
    <>
      {visit.invoiced && (
        <>
          <Text fw={600}>{t('calendar.queue.invoiced', 'Déjà facturé')}</Text>
          <InvoicedCodes codes={visit.invoiced} />
        </>
      )}
      {codes.length > 0 && (
        <Text>{t('billedVisit.prepared', 'Préfacture prête : {{codes}}', { codes: codes.join(' • ') })}</Text>
      )}
      <BillMore {...visit} />
    </>
  );
}
