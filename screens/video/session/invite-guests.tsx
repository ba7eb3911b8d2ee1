/*
 * Offers two ways to add a guest to a session: a button beside each relative on the patient's
 * card, and a form for somebody new. Both need the local card, so without a patientId a hint takes
 * their place. The session's guest list decides how many places are left and which relatives are
 * still offered, while the inviting itself is left to the actions passed in.
 */
import { Button, Group, Stack, Text, TextInput } from '@mantine/core';
import { useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { VideoSession } from '#shared/agenda/video-session.ts';
import { isEmail, isSameAddress } from '#shared/email.ts';
import { useAnswer } from '../../data/operations.ts';
import { relationName } from '../../patients/form/relation-names.ts';
import { Form } from '../../ui/forms/form.tsx';
import { FormRow } from '../../ui/forms/form-row.tsx';
import { useFields } from '../../ui/forms/use-fields.ts';
import { Answered } from '../../ui/pages/states.tsx';
import type { VideoSessionActions } from './use-video-session.ts';

interface Props {
  session: VideoSession;
  actions: VideoSessionActions;
  /** The card in this doctor's database. */
  patientId: number | null;
}

/** The patient's relatives who can still be invited, and fields for somebody new. */
export function InviteGuests({ session, actions, patientId }: Props) {
  const { t } = useTranslation();
  const { guests, maxGuests } = session;
  // Also true if there are more guests than the limit. The lists stay visible when full, and only
  // their buttons are blocked.
  const isFull = guests.length >= maxGuests;
  return (
    <Stack gap="md">
      <Group justify="space-between">
        <Text fw={600}>{t('calendar.video.inviteGuestTitle', 'Inviter quelqu’un')}</Text>
        <Text c="dimmed">
          {t('calendar.video.guestCounter', '{{used}} sur {{max}} invités', {
            used: guests.length,
            max: maxGuests,
          })}
        </Text>
      </Group>
      {isFull && (
        <Text>
          {t(
            'calendar.video.guestLimitReached',
            'Toutes les places sont prises : retirez d’abord un invité.',
          )}
        </Text>
      )}
      {patientId === null ? (
        <Text c="dimmed">
          {t(
            'calendar.video.noLocalPatient',
            'Pour inviter ses proches, reliez d’abord ce rendez-vous à la fiche du patient.',
          )}
        </Text>
      ) : (
        <>
          <Relatives {...{ session, actions, patientId, isFull }} />
          <NewGuest {...{ actions, patientId, isFull }} />
        </>
      )}
    </Stack>
  );
}

function Relatives({
  session: { guests },
  actions,
  patientId,
  isFull,
}: Props & { patientId: number; isFull: boolean }) {
  const { t } = useTranslation();
  const relations = useAnswer('get-patient-relations', { id: patientId });
  return (
    <Answered by={relations}>
      {(all) => {
        // Relatives are matched to guests by address, not by id, so two who share an address
        // vanish together once one is invited. A relative without an address matches nobody and
        // stays in the list, dimmed and without a button.
        const open = all.filter(
          ({ email }) => !guests.some((guest) => email && isSameAddress(guest.email, email)),
        );
        // The hint needs both lists empty. If the relatives have all been invited, `open` is empty
        // but `guests` is not, and saying that the card names nobody would be wrong.
        if (!open.length && !guests.length)
          return (
            <Text c="dimmed">
              {t('calendar.video.noRelations', 'La fiche du patient ne nomme aucun proche.')}
            </Text>
          );
        return open.map(({ id, name, surname, email, relationType }) => {
          // Missing parts leave no stray space: a name without a surname is just the name. If both
          // are missing, the relation stands alone, and it is also the name given with the
          // invitation.
          const fullName = [name, surname].filter(Boolean).join(' ');
          const type = relationName(t, relationType);
          return (
            <Group key={id} gap="sm" wrap="nowrap" opacity={email ? 1 : 0.6}>
              <Stack gap={0} flex={1} miw={0}>
                <Text>{fullName ? `${fullName} (${type})` : type}</Text>
                <Text c="dimmed" size="sm" truncate>
                  {email || t('calendar.video.relationNoEmail', 'Pas d’adresse e-mail')}
                </Text>
              </Stack>
              {email && (
                <Button
                  variant="default"
                  disabled={isFull}
                  onClick={() => actions.inviteGuest(email, fullName || type)}
                >
                  {t('calendar.video.invite', 'Inviter')}
                </Button>
              )}
            </Group>
          );
        });
      }}
    </Answered>
  );
}

function NewGuest({
  actions,
  patientId,
  isFull,
}: Pick<Props, 'actions'> & { patientId: number; isFull: boolean }) {
  const { t } = useTranslation();
  const [{ email, name }, field, change] = useFields({ email: '', name: '' });
  // Set once the address field loses the focus, so that a half-typed address isn't called invalid.
  // From then on the error follows each keystroke until an invitation succeeds.
  const [hasLeft, setLeft] = useState(false);
  const emailField = useRef<HTMLInputElement>(null);
  // Trimmed as in `invite`, so a space pasted along with the address doesn't block the button.
  const isValid = isEmail(email.trim());
  // The fields are emptied only after the invitation has gone through, so if it rejects the
  // entries stay for another try. Then hasLeft is reset, or the next address would be marked wrong
  // from its first letter, and the focus returns for the next guest.
  const invite = async () => {
    await actions.inviteNewGuest(patientId, email.trim(), name.trim());
    change({ email: '', name: '' });
    setLeft(false);
    emailField.current?.focus();
  };
  return (
    <Form
      submit={t('calendar.video.invite', 'Inviter')}
      isComplete={isValid && name.trim() !== '' && !isFull}
      onSubmit={invite}
    >
      <FormRow>
        <TextInput
          ref={emailField}
          type="email"
          label={t('calendar.video.guestEmail', 'E-mail')}
          error={
            hasLeft && email && !isValid
              ? t('calendar.video.invalidEmail', 'Cette adresse e-mail n’est pas valable.')
              : undefined
          }
          onBlur={() => setLeft(true)}
          {...field('email')}
        />
        <TextInput label={t('calendar.video.guestName', 'Nom')} {...field('name')} />
      </FormRow>
    </Form>
  );
}
