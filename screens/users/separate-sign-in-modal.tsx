/*
 * Splits one doctor's access off from a person, giving it a new password through
 * 'separate-practice-user'. The caller decides which doctors may be offered, and this dialog only
 * picks among them. Refusals about the password appear under the field and others go through
 * tellUnlessOfPassword, while success closes the dialog.
 */
import { PasswordInput, Select, Text } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useAction } from '../data/operations.ts';
import { errorText } from '../data/refusals.ts';
import { Form } from '../ui/forms/form.tsx';
import { Dialog } from '../ui/pages/dialog.tsx';
import type { PracticeDoctor, PracticePerson } from './practice.ts';
import { isOfPassword, personDisplayName, tellUnlessOfPassword } from './words.ts';

/** For two people who shared a password: one doctor's account becomes a person of its own. */
export function SeparateSignInModal({
  person,
  doctors,
  onClose,
}: {
  person: PracticePerson;
  doctors: readonly PracticeDoctor[];
  onClose(): void;
}) {
  const { t } = useTranslation();
  // Needs at least one doctor. The person card opens the dialog only when its list of separable
  // doctors is not empty.
  const [doctor, setDoctor] = useState<string>(doctors[0]!.code);
  const [password, setPassword] = useState('');
  const separate = useAction('separate-practice-user', {
    done: t('userManagement.toastUserSaved', 'Enregistré.'),
    onError: tellUnlessOfPassword,
    onSuccess: onClose,
  });
  // Returns the promise of the call, so the form can follow it until it settles.
  const submit = () => separate.mutateAsync({ uuid: person.uuid, doctor, password });
  const p = personDisplayName(t, person);
  return (
    <Dialog onClose={onClose} title={t('userManagement.separateTitle', 'Séparer un accès de {{p}}', { p })}>
      <Form submit={t('userManagement.separateButton', 'Séparer')} onSubmit={submit} onCancel={onClose}>
        <Text>
          {t(
            'userManagement.separateHint',
            'Quelqu’un d’autre travaille sous ce nom ? Son accès deviendra celui d’une autre personne.',
          )}
        </Text>
        <Select
          label={t('userManagement.doctor', 'Médecin')}
          data={doctors.map(({ code, name }) => ({ value: code as string, label: name }))}
          value={doctor}
          allowDeselect={false}
          onChange={(value) => value && setDoctor(value)}
        />
        <PasswordInput
          data-autofocus
          required
          label={t('userManagement.newPasswordLabel', 'Nouveau mot de passe')}
          autoComplete="new-password"
          value={password}
          onChange={(event) => {
            setPassword(event.currentTarget.value);
            // Removes the refusal of the previous password as soon as the text changes, since it
            // says nothing about the new one.
            separate.reset();
          }}
          error={isOfPassword(separate.error) && errorText(separate.error)}
        />
      </Form>
    </Dialog>
  );
}
