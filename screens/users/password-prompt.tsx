import { Checkbox, PasswordInput, Text } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useAction } from '../data/operations.ts';
import { errorText } from '../data/refusals.ts';
import { LeaveButton } from '../shell/leave-button.tsx';
import { Form } from '../ui/forms/form.tsx';
import { Dialog } from '../ui/pages/dialog.tsx';
import { useImpatientEnter } from '../ui/pages/impatient-enter.ts';

/**
 * A practice has passwords, not user names: each person has his own. Without a doctor it lets him in to the pages of
 * the whole practice.
 */
export function PasswordPrompt({
  doctor,
  onOpen,
  onClose,
}: {
  doctor?: { codePrestataire: string; name: string };
  onOpen?(): void;
  /** Without it, the prompt stays until the password fits. */
  onClose?(): void;
}) {
  const { t } = useTranslation();
  // One Enter too many would open the first of the patients whom somebody else had open.
  useImpatientEnter();
  const [password, setPassword] = useState('');
  const [remember, setRemember] = useState(false);
  const openDoctor = useAction('open-doctor', { onError: () => {}, onSuccess: onOpen });
  const enter = useAction('enter-password', { onError: () => {}, onSuccess: onOpen });
  const open = doctor ? openDoctor : enter;
  const submit = () => {
    if (doctor) return openDoctor.mutateAsync({ doctor: doctor.codePrestataire, password, remember });
    return enter.mutateAsync({ password, remember });
  };
  return (
    <Dialog onClose={onClose} title={doctor?.name ?? t('multiDb.enterPassword', 'S’identifier')}>
      <Form
        guard={false}
        submit={t('multiDb.open', 'Ouvrir')}
        onSubmit={submit}
        onCancel={onClose}
        beside={!onClose && <LeaveButton />}
      >
        {!onClose && (
          <Text>
            {t(
              'userManagement.passwordChanged',
              'Votre mot de passe n’est plus reconnu : il a sans doute été changé. Vos saisies restent en place.',
            )}
          </Text>
        )}
        <PasswordInput
          data-autofocus
          required
          label={t('multiDb.password', 'Votre mot de passe')}
          autoComplete="current-password"
          value={password}
          onChange={(event) => {
            setPassword(event.currentTarget.value);
            open.reset();
          }}
          error={open.error && errorText(open.error)}
        />
        <Checkbox
          label={t('multiDb.remember', 'Ne plus le demander sur cet ordinateur')}
          checked={remember}
          onChange={(event) => setRemember(event.currentTarget.checked)}
        />
      </Form>
    </Dialog>
  );
}
