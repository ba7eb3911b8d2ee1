/*
 * Edits the details and the invoice number directly in the state of the invoice entry, which
 * belongs to the caller. There is no draft: each input writes a new state at once, so the form's
 * button has nothing left to save and only closes the dialog. The number has its own field, which
 * asks after a short pause whether another invoice holds it and warns without refusing it.
 */
import { Textarea, TextInput } from '@mantine/core';
import { useDebouncedValue } from '@mantine/hooks';
import { useTranslation } from 'react-i18next';
import {
  type InvoiceStepState,
  type MedicalDetails,
  noMedicalDetails,
} from '#shared/billing/invoices/invoice-steps.ts';
import { fitsPrintedLine } from '#shared/billing/line-checks.ts';
import { parseDateInput, printedDay } from '#shared/dates.ts';
import { useAnswer } from '../../../data/operations.ts';
import { DateField } from '../../../ui/forms/date-field.tsx';
import { Form } from '../../../ui/forms/form.tsx';
import { FormRow } from '../../../ui/forms/form-row.tsx';
import { Dialog } from '../../../ui/pages/dialog.tsx';
import { useHasDirectPayment } from '../payment/has-direct-payment.ts';

interface Props {
  opened: boolean;
  onClose(): void;
  state: InvoiceStepState;
  /**
   * Takes the whole next state, not a part of it, so every call must spread the current one or the
   * rest of the entry is lost.
   */
  setState(state: InvoiceStepState): void;
}

/** Edits the foot of a memoire: the prescription behind the acts, and the doctor's own number. */
export function MemoireDetailsModal({ opened, onClose, state, setState }: Props) {
  const { t } = useTranslation();
  // Until something is entered the state may hold no details. The first edit then stores a
  // complete set, with the other fields at their blank values.
  const details = state.medicalDetails ?? noMedicalDetails;
  // The label, value and handler of one text field, to be spread into an input. The name is
  // checked against the keys of MedicalDetails.
  const field = (name: keyof MedicalDetails, label: string) => ({
    label,
    value: details[name],
    onChange: (event: { currentTarget: { value: string } }) =>
      setState({ ...state, medicalDetails: { ...details, [name]: event.currentTarget.value } }),
  });
  // The date of the prescription is kept as printed text, so it is parsed for the date field and
  // printed again on a change. A justification too long for its line shows an error, but the state
  // already holds the full text.
  return (
    <Dialog
      opened={opened}
      onClose={onClose}
      size="form"
      title={t('invoiceStep1.medicalDetails.open', 'Détails du mémoire')}
    >
      <Form submit={t('invoiceStep1.medicalDetails.close', 'Fermer')} guard={false} onSubmit={onClose}>
        <FormRow>
          <TextInput
            {...field(
              'medecin_prescripteur',
              t('invoiceStep1.medicalDetails.prescriber', 'Médecin prescripteur'),
            )}
            data-autofocus
          />
          <DateField
            label={t('invoiceStep1.medicalDetails.prescribedOn', 'Date de l’ordonnance')}
            means="last"
            value={parseDateInput(details.date_ordonnance)}
            onChange={(day) =>
              setState({ ...state, medicalDetails: { ...details, date_ordonnance: printedDay(day) } })
            }
          />
        </FormRow>
        <FormRow>
          <TextInput
            {...field(
              'numero_ordonnance',
              t('invoiceStep1.medicalDetails.prescription', 'N° de l’ordonnance'),
            )}
          />
          <TextInput {...field('numero_titre', t('invoiceStep1.medicalDetails.title', 'N° du titre'))} />
        </FormRow>
        <Textarea
          {...field(
            'justification',
            t('invoiceStep1.medicalDetails.justification', 'Justification médicale'),
          )}
          error={
            !fitsPrintedLine(details.justification) &&
            t(
              'cnsMemoire.justificationHint',
              'La CNS n’en imprime qu’une ligne, environ 150 caractères (moins en majuscules).',
            )
          }
          autosize
          minRows={3}
        />
        <InvoiceNumberField
          value={state.customInvoiceNumber ?? ''}
          onChange={(customInvoiceNumber) => setState({ ...state, customInvoiceNumber })}
        />
      </Form>
    </Dialog>
  );
}

/** The number may be given twice, as the user decides, but not without his knowing. */
function InvoiceNumberField({ value, onChange }: { value: string; onChange(number: string): void }) {
  const { t } = useTranslation();
  // Follows the trimmed input once it has rested for 300 ms, so that not every keystroke asks for
  // an invoice.
  const [typed] = useDebouncedValue(value.trim(), 300);
  // A blank number is not looked up, as it means the usual numbering.
  const { data: holder } = useAnswer('find-invoice-by-number', { number: typed }, { enabled: !!typed });
  const hint = t('invoiceStep1Page.customInvoiceNumberHint', 'Laissé vide, le numéro suit l’ordre habituel.');
  const notDirect = t(
    'invoiceStep1Page.customInvoiceNumberNotDirect',
    'Un paiement direct garde toujours ce numéro habituel.',
  );
  // The holder is named only while the looked-up number is the one in the field. When "12" becomes
  // "123", the answer for "12" would otherwise accuse the new number until the pause is over.
  // useHasDirectPayment is a hook and must run on every render, so it can't move behind a
  // condition.
  return (
    <TextInput
      label={t('invoiceStep1Page.customInvoiceNumber', 'N° de la facture')}
      description={useHasDirectPayment() ? `${hint} ${notDirect}` : hint}
      error={
        typed === value.trim() &&
        holder &&
        t('invoiceStep1Page.customInvoiceNumberTaken', 'La facture du {{day}} porte déjà ce numéro.', {
          day: printedDay(holder.invoice_created_at),
        })
      }
      value={value}
      onChange={(event) => onChange(event.currentTarget.value)}
    />
  );
}
