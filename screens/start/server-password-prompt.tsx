/*
 * Asks for the password of a doctor's server and connects with it. It serves both for a doctor
 * whose password is no longer accepted and for one found on another computer, in which case
 * `address` says where. A successful connection calls `onConnected`; a refusal stays in the
 * mutation and is shown at the field.
 */
import { PasswordInput, Text } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useAction } from '../data/operations.ts';
import { errorText } from '../data/refusals.ts';
import { LeaveButton } from '../shell/leave-button.tsx';
import { Form } from '../ui/forms/form.tsx';
import { Dialog } from '../ui/pages/dialog.tsx';

interface Props {
  doctor: { codePrestataire: string; name: string };
  /** Where the doctor was found, when he isn't known here yet. */
  address?: string;
  onConnected(): void;
  /**
   * Without it the prompt can't be closed, and a button to leave the account stands beside the
   * submit button instead.
   */
  onClose?(): void;
}

/** Each doctor of a practice server has a password for the computers that may reach him. */
export function ServerPasswordPrompt({ doctor, address, onConnected, onClose }: Props) {
  const { t } = useTranslation();
  const [token, setToken] = useState('');
  // The empty handler is deliberate: the field below already shows the error.
  const connect = useAction('connect-doctor', { onError: () => {}, onSuccess: onConnected });
  const submit = () => {
    // With no address the list is empty, and the request names just the doctor and the token.
    const addresses = address ? [address] : [];
    return connect.mutateAsync({ doctor: doctor.codePrestataire, token: token.trim(), addresses });
  };
  return (
    <Dialog onClose={onClose} title={doctor.name}>
      <Form
        guard={false}
        submit={t('serverPassword.connect', 'Connecter')}
        onSubmit={submit}
        onCancel={onClose}
        beside={!onClose && <LeaveButton />}
      >
        <Text>
          {t(
            'serverPassword.where',
            'Le mot de passe du serveur se trouve sur l’ordinateur qui garde les données, sous « Connecter un autre poste ».',
          )}
        </Text>
        <PasswordInput
          data-autofocus
          required
          label={t('serverPassword.label', 'Mot de passe du serveur')}
          autoComplete="off"
          value={token}
          onChange={(event) => {
            setToken(event.currentTarget.value);
            // Removes the old refusal at the first change, so that it doesn't stand beside a
            // password that hasn't been tried yet.
            connect.reset();
          }}
          error={connect.error && errorText(connect.error)}
        />
      </Form>
    </Dialog>
  );
}
