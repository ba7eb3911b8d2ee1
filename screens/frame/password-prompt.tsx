/*
 * Asks for the password of one doctor and sends it with his code to the open-doctor action. What
 * is typed and ticked lives in the state here; waiting and refusal are read from the action.
 * Success isn't handled here: onClose is called only by the cancel button and the window's own
 * closing.
 */
import { Button, Checkbox, Group, Modal, PasswordInput, Stack } from '@mantine/core';
import { type FormEvent, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useAction } from '../ui/data.ts';
import { errorText } from '../ui/refusals.ts';

/** A practice has passwords, not user names: each person has his own. */
export function PasswordPrompt({
  doctor,
  onClose,
}: {
  doctor: { codePrestataire: string; name: string };
  onClose(): void;
}) {
  const { t } = useTranslation();
  const [password, setPassword] = useState('');
  const [remember, setRemember] = useState(false);
  // A refusal is shown under the field from open.error, so the handler has nothing to do.
  const open = useAction('open-doctor', { onError: () => {} });
  const submit = (event: FormEvent) => {
    event.preventDefault();
    // Trimming only tests for blanks: "   " isn't sent, while " abc" goes out with its space.
    if (password.trim()) open.mutate({ doctor: doctor.codePrestataire, password, remember });
  };
  return (
    <Modal opened onClose={onClose} title={doctor.name} size="24rem">
      <form onSubmit={submit}>
        <Stack>
          <PasswordInput
            data-autofocus
            label={t('multiDb.password', 'Votre mot de passe')}
            autoComplete="current-password"
            value={password}
            onChange={(event) => {
              setPassword(event.currentTarget.value);
              // Typing takes away the refusal of the last attempt.
              open.reset();
            }}
            error={open.error && errorText(open.error)}
          />
          <Checkbox
            label={t('multiDb.remember', 'Ne plus le demander sur cet ordinateur')}
            checked={remember}
            onChange={(event) => setRemember(event.currentTarget.checked)}
          />
          <Group justify="end">
            <Button variant="default" onClick={onClose}>
              {t('ui.cancel', 'Annuler')}
            </Button>
            <Button type="submit" disabled={!password.trim()} loading={open.isPending}>
              {t('multiDb.open', 'Ouvrir')}
            </Button>
          </Group>
        </Stack>
      </form>
    </Modal>
  );
}
