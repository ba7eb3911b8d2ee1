/*
 * Collects a doctor's name, the address and port of his server and its password, and sends them in
 * one action. While it runs the fields are read-only, so they keep showing what was sent. A
 * refusal leaves the dialog open with the entries in place and its text at the field it concerns;
 * success closes it and reports the doctor.
 */
import { Alert, NumberInput, PasswordInput, TextInput } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Refusal } from '../data/bridge.ts';
import { useAction } from '../data/operations.ts';
import { errorText } from '../data/refusals.ts';
import { Form } from '../ui/forms/form.tsx';
import { FormRow } from '../ui/forms/form-row.tsx';
import { Dialog } from '../ui/pages/dialog.tsx';

/** A doctor whose practice server no search finds, such as one in another network. */
export function ManualDoctorModal({
  onClose,
  onSuccess,
}: {
  onClose(): void;
  onSuccess(doctor: string): void;
}) {
  const { t } = useTranslation();
  const [name, setName] = useState('');
  const [host, setHost] = useState('');
  // Can be a string because NumberInput reports one for an emptied field, for instance; submit
  // converts it, so "54382" is sent as 54382.
  const [port, setPort] = useState<string | number>(54382);
  const [password, setPassword] = useState('');
  // Errors appear at the fields below, so nothing is left to do for them here.
  const add = useAction('add-manual-doctor', {
    onError: () => {},
    // The form asks for a name only, so the code that the caller needs comes from the answer. The
    // dialog closes before the caller goes on to open the doctor.
    onSuccess: ({ codePrestataire }) => {
      onClose();
      onSuccess(codePrestataire);
    },
  });
  // These two codes concern the address and are shown at that field. Every other error goes below
  // the password, so a failure shows up in exactly one place.
  const isAddressWrong =
    add.error instanceof Refusal && ['server_not_found', 'not_my_address'].includes(add.error.code);
  // Returns the promise, so that the form can follow the action to its end.
  const submit = () => add.mutateAsync({ name, host, port: Number(port), password });
  return (
    <Dialog onClose={onClose} title={t('manualDoctorModal.title', 'Médecin à une autre adresse')}>
      <Form submit={t('serverPassword.connect', 'Connecter')} onSubmit={submit} onCancel={onClose}>
        <Alert color="orange">
          {t(
            'manualDoctorModal.securityAlert',
            'Les échanges avec le serveur ne sont pas chiffrés. Hors du réseau du cabinet, passez toujours par un VPN.',
          )}
        </Alert>
        <TextInput
          data-autofocus
          required
          label={t('manualDoctorModal.fields.name', 'Nom du médecin')}
          value={name}
          readOnly={add.isPending}
          onChange={(event) => setName(event.currentTarget.value)}
        />
        <FormRow spans={[9, 3]}>
          <TextInput
            required
            label={t('manualDoctorModal.fields.host', 'Adresse du serveur')}
            placeholder="192.168.1.20"
            value={host}
            readOnly={add.isPending}
            onChange={(event) => setHost(event.currentTarget.value)}
            error={isAddressWrong && errorText(add.error)}
          />
          <NumberInput
            required
            label={t('manualDoctorModal.fields.port', 'Port')}
            min={1}
            max={65535}
            allowDecimal={false}
            hideControls
            value={port}
            readOnly={add.isPending}
            onChange={setPort}
          />
        </FormRow>
        <PasswordInput
          required
          label={t('serverPassword.label', 'Mot de passe du serveur')}
          autoComplete="off"
          value={password}
          readOnly={add.isPending}
          onChange={(event) => setPassword(event.currentTarget.value)}
          error={add.error && !isAddressWrong && errorText(add.error)}
        />
      </Form>
    </Dialog>
  );
}
