/*
 * Asks for the presence password and hands it to the caller, who stores or forgets it. Saving and
 * clearing take the same way through `onSave`.
 */
import { Button, PasswordInput } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Form } from '../../ui/forms/form.tsx';
import { Dialog } from '../../ui/pages/dialog.tsx';

interface Props {
  hasPassword: boolean;
  /** An empty text forgets the password. */
  onSave(password: string): Promise<void>;
  /**
   * Called on cancelling. Nothing here calls it after `onSave`, so the caller has to take the
   * dialog away itself.
   */
  onClose(): void;
}

/** The password by which a patient who is present opens his record to the doctor. */
export function PresencePasswordModal({ hasPassword, onSave, onClose }: Props) {
  const { t } = useTranslation();
  // Starts empty even when a password is set; that shows only in the clear button being enabled.
  // Spaces around the text are cut off, and spaces alone can't be saved, as they would arrive as
  // '' and mean forgetting.
  const [password, setPassword] = useState('');
  return (
    <Dialog title={t('presencePassword.modalTitle', 'Mot de passe de présence')} onClose={onClose}>
      <Form
        submit={t('ui.save', 'Enregistrer')}
        guard={false}
        isComplete={password.trim() !== ''}
        onSubmit={() => onSave(password.trim())}
        onCancel={onClose}
        beside={
          <Button variant="default" disabled={!hasPassword} onClick={() => onSave('')}>
            {t('presencePassword.clear', 'Effacer')}
          </Button>
        }
      >
        <PasswordInput
          autoComplete="off"
          label={t(
            'presencePassword.modalFieldPlaceholder',
            'Demandez au patient le mot de passe de son dossier.',
          )}
          value={password}
          onChange={(event) => setPassword(event.currentTarget.value)}
        />
      </Form>
    </Dialog>
  );
}
