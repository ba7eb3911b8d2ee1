/*
 * Asks for an accident's date and number in a dialog and hands them to the caller as one object.
 * The form keeps both in its own state and passes nothing on until a submit is accepted. Closing
 * the dialog otherwise reports nothing.
 */
import { Button, Group, Stack, TextInput } from '@mantine/core';
import { type FormEvent, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { clipAccidentNumber } from '#shared/billing/accident.ts';
import type { InvoiceAccident } from '#shared/billing/invoices/invoice-data.ts';
import { DateField } from '../../../ui/forms/date-field.tsx';
import { Dialog } from '../../../ui/pages/dialog.tsx';

interface Props {
  opened: boolean;
  onClose(): void;
  /**
   * Called right after `onClose`, so the caller has already been told to close when the accident
   * arrives.
   */
  onConfirm(accident: InvoiceAccident): void;
}

/** Asks for the work accident that the insurance covers. The date is required; the number may not be known yet. */
export function AccidentModal({ opened, onClose, onConfirm }: Props) {
  const { t } = useTranslation();
  return (
    <Dialog
      opened={opened}
      onClose={onClose}
      title={t('invoiceClassicStep2.AAAModalTitle', 'Accident du travail (AAA)')}
    >
      <AccidentForm onConfirm={(accident) => [onClose(), onConfirm(accident)]} />
    </Dialog>
  );
}

function AccidentForm({ onConfirm }: Pick<Props, 'onConfirm'>) {
  const { t } = useTranslation();
  const [number, setNumber] = useState('');
  const [day, setDay] = useState<string | null>(null);
  // Set by a refused submit and not reset. The message also depends on the missing day, so it goes
  // away once a date is set.
  const [isMissing, setMissing] = useState(false);
  const submit = (event: FormEvent<HTMLFormElement>) => {
    event.preventDefault();
    // Finds the date by its `required` attribute, as the number has none. Another required field
    // placed before it would be checked and focused in its stead.
    const field = event.currentTarget.querySelector<HTMLInputElement>('[required]');
    // A day in the state isn't enough: a field marked as invalid also stops the submit. The form
    // has `noValidate`, so this check takes the place of the browser's own.
    if (day && field?.ariaInvalid !== 'true') {
      // An empty number is passed on as null, which stands for one not known yet.
      onConfirm({ incidentDate: day, incidentNumber: number || null });
      return;
    }
    setMissing(true);
    field?.focus();
  };
  return (
    <form onSubmit={submit} noValidate>
      <Stack>
        <TextInput
          label={t('invoiceClassicStep2.AAAModalIncidentNumber', 'N° d’accident')}
          description={t('invoiceClassicStep2.AAAModalIncidentNumberPlaceholder', 'U ou L, puis 9 chiffres')}
          value={number}
          onChange={(event) => setNumber(clipAccidentNumber(event.currentTarget.value))}
          data-autofocus
        />
        <DateField
          label={t('invoiceClassicStep2.AAAModalIncidentDate', 'Date de l’accident')}
          required
          means="last"
          value={day}
          error={
            isMissing &&
            !day &&
            t('invoiceClassicStep2.incidentDateMissing', 'L’assurance demande la date de l’accident.')
          }
          onChange={setDay}
        />
        <Group justify="end">
          <Button type="submit">{t('invoiceClassicStep2.AAAModalConfirm', 'Facturer à l’AAA')}</Button>
        </Group>
      </Stack>
    </form>
  );
}
