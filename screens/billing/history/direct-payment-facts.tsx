/*
 * Covers two sides of direct payment for a stored invoice: showing the CNS references kept in its
 * data, and converting an invoice into a direct payment. The references are read from
 * `totalResult` in the invoice data and vanish when it is absent. Conversion gathers the patient
 * and the CNS codes, lets `directPayment` build the state from the stored lines, and navigates to
 * the simulation page with it. Problems on the way end as notifications, and the user stays on the
 * page.
 */
import { Button, Code, Group, Stack, Text, Title } from '@mantine/core';
import { use } from 'react';
import { useTranslation } from 'react-i18next';
import { useNavigate } from 'react-router';
import { readInvoiceData } from '#shared/billing/invoices/invoice-data.ts';
import type { MedicalDetails, PidVariant } from '#shared/billing/invoices/invoice-steps.ts';
import { parseJson } from '#shared/json.ts';
import { notifyError, notifySuccess, notifyWarning } from '../../data/notifications.ts';
import { type AnswerOf, fetchAnswer, WindowDoctor } from '../../data/operations.ts';
import { invoicePages } from '../entry/payment/classic-invoice.ts';
import { directPayment } from '../entry/payment/direct-payment.ts';
import { DirectPaymentButton } from '../entry/payment/direct-payment-button.tsx';
import { useHasDirectPayment } from '../entry/payment/has-direct-payment.ts';

type Invoice = AnswerOf<'get-invoice'>;

/** The ids by which the CNS finds a direct payment. */
export function CnsIds({ invoice }: { invoice: Invoice }) {
  const { t } = useTranslation();
  const total = readInvoiceData(invoice.invoice_data)?.totalResult;
  if (!total) return null;
  // Copies the whole stored invoice data as it is, not just the ids listed below.
  const copy = () =>
    navigator.clipboard
      .writeText(invoice.invoice_data)
      .then(() => notifySuccess(t('invoiceHistory.cnsDataCopied', 'Données CNS copiées.')), notifyError);
  // The order here is the order on screen. Ids that the result lacks are filtered out, so no label
  // stands without a value.
  const ids = (['correlationID', 'idMemoireHonoraire', 'identifiantReponseSimulation'] as const).filter(
    (name) => total[name],
  );
  return (
    <Stack gap="xs" component="section">
      <Group justify="space-between">
        <Title order={3}>{t('invoiceHistory.cnsIds', 'Références CNS')}</Title>
        <Button variant="subtle" size="compact-sm" onClick={copy}>
          {t('invoiceHistory.copyCnsData', 'Copier les données')}
        </Button>
      </Group>
      {ids.map((name) => (
        <div key={name}>
          <Text size="sm" c="dimmed">
            {name}
          </Text>
          <Code>{total[name]}</Code>
        </div>
      ))}
    </Stack>
  );
}

/** Turns an unpaid classic invoice into a direct payment, starting with its simulation. */
export function ConvertToDirectPayment({ invoice }: { invoice: Invoice }) {
  const { t } = useTranslation();
  const navigate = useNavigate();
  const doctor = use(WindowDoctor);
  const hasDirectPayment = useHasDirectPayment();
  // Any rejection in here, from fetching to navigating, reaches the `catch` where the button calls
  // this function.
  const convert = async (variant: PidVariant) => {
    // Neither request depends on the other, so they run side by side; if one fails, the conversion
    // stops before navigating.
    const [patient, codes] = await Promise.all([
      fetchAnswer('get-patient', { id: invoice.patient_id }, doctor),
      fetchAnswer('fetch-cns-codes-indexed-by-code-data', {}, doctor),
    ]);
    if (!patient) return notifyWarning(t('patients.missing', 'Ce patient n’a plus de fiche.'));
    // The result is either a ready state or a string. A string is the reason why conversion is
    // impossible, and it is shown to the user as it is.
    const state = directPayment(patient, readInvoiceData(invoice.invoice_data)?.lines ?? [], codes, variant);
    if (typeof state === 'string') return notifyWarning(state);
    const medicalDetails = parseJson(invoice.invoice_details) as MedicalDetails | undefined;
    // `convertInvoiceId` travels with the state, so the simulation page knows which existing
    // invoice it is working on. The medical details come from the invoice too and need not be
    // entered again.
    await navigate(invoicePages.simulation, {
      state: { ...state, medicalDetails, convertInvoiceId: invoice.invoice_id },
    });
  };
  if (!hasDirectPayment) return null;
  return (
    <DirectPaymentButton
      label={t('invoiceHistory.convertToPid', 'Convertir en paiement direct')}
      onChoose={(variant) => convert(variant).catch(notifyError)}
    />
  );
}
