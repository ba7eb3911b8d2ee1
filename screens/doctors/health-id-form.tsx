/*
 * Asks for the eHealth id and saves it, then tells the caller through onSaved. The directory is
 * searched by the doctor's name for a proposal, which fills the field until something is typed.
 */
import { Loader, Text, TextInput } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useAction, useAnswer } from '../data/operations.ts';
import { Form } from '../ui/forms/form.tsx';
import { OnEsantePortal } from './on-esante-portal.tsx';

/** Asks for the doctor's eHealth id at the moment it is needed. `reason` says what for. */
export function EHealthIdForm({
  reason,
  submit,
  onSaved,
}: {
  reason: string;
  submit: string;
  onSaved(): void;
}) {
  const { t } = useTranslation();
  // Null means that nothing was typed yet. An emptied field holds '' instead, so the directory's
  // proposal doesn't come back while the user is correcting it. Letters are dropped: "12a3" is
  // kept as "123".
  const [typed, setTyped] = useState<string | null>(null);
  const { data: doctor } = useAnswer('get-doctor', {});
  const { name = '', surname = '' } = doctor ?? {};
  // Waits until both names are known; before the doctor is loaded they are empty, and no search is
  // sent.
  const directory = useAnswer('fetch-esante-doctor-id', { name, surname }, { enabled: !!(name && surname) });
  const healthId = typed ?? directory.data ?? '';
  const save = useAction('update-doctor-health-id', { onSuccess: onSaved });
  return (
    <Form submit={submit} onSubmit={() => save.mutateAsync({ healthId })}>
      <Text fw={600}>{reason}</Text>
      <TextInput
        label={t('doctorForm.eHealthId', 'Identifiant eSanté')}
        description={
          <OnEsantePortal>
            {t('doctorForm.eHealthIdDescription', 'Il figure sur le portail eSanté.')}
          </OnEsantePortal>
        }
        required
        autoFocus
        value={healthId}
        minLength={2}
        rightSection={directory.isLoading && <Loader size="xs" />}
        onChange={(event) => setTyped(event.currentTarget.value.replace(/\D/g, ''))}
      />
    </Form>
  );
}
