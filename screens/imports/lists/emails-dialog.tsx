/*
 * Edits a person's e-mail addresses as one text and hands it to onSave just as it was typed. Below
 * the field it lists the corrections made to the addresses, each with a button that restores the
 * original spelling. The text is the only state: the list and the corrections are worked out from
 * it on each render, so a correction disappears once its result is no longer in the text.
 */
import { Button, Group, Text, TextInput } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { ListRow } from '#shared/imports/lists/person.ts';
import { Form } from '../../ui/forms/form.tsx';
import { Dialog } from '../../ui/pages/dialog.tsx';

interface Props {
  row: ListRow;
  /** As the user has corrected them before. */
  typed: string | undefined;
  onSave(typed: string): void;
  onClose(): void;
}

/** The addresses that a person's card gets. Misspelt ones were corrected, which the user can take back. */
export function EmailsDialog({ row: { person, patient }, typed, onSave, onClose }: Props) {
  const { t } = useTranslation();
  // Only undefined falls back to the list's addresses. An empty text is a correction too, so
  // addresses that the user has removed stay removed.
  const [emails, setEmails] = useState(typed ?? person.emails.join(', '));
  // Any run of commas, semicolons and spaces separates: "a; b  c" gives three entries. Restoring
  // an original joins them again with ", ".
  const list = emails.split(/[,;\s]+/);
  // An address must match exactly; once the user edits it by hand, the offer to restore it goes
  // away.
  const fixes = (person.emailFixes ?? []).filter(({ to }) => list.includes(to));
  return (
    <Dialog title={`${person.surname} ${person.name}`} onClose={onClose}>
      <Form
        submit={t('ui.save', 'Enregistrer')}
        onCancel={onClose}
        onSubmit={() => {
          onSave(emails);
          onClose();
        }}
      >
        <TextInput
          data-autofocus
          label={t('patientsDoctenaImport.emails', 'Adresses e-mail')}
          value={emails}
          onChange={(event) => setEmails(event.currentTarget.value)}
        />
        {fixes.map(({ from, to }) => (
          <Group key={from} gap="sm">
            <Text c="orange">
              {t('patientsDoctenaImport.emailFixed', 'Corrigé : {{from}} → {{to}}', { from, to })}
            </Text>
            <Button
              variant="default"
              size="compact-sm"
              onClick={() => setEmails(list.map((each) => (each === to ? from : each)).join(', '))}
            >
              {t('patientsDoctenaImport.keepOriginalEmail', 'Garder l’original')}
            </Button>
          </Group>
        ))}
        {patient?.email && (
          <Text c="dimmed">
            {t('patientsDoctenaImport.emailReplaces', 'Sur la fiche : {{email}}', { email: patient.email })}
          </Text>
        )}
      </Form>
    </Dialog>
  );
}
