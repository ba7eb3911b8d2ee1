/*
 * Guides the doctor through reading and accepting the agreement for the remote backup. The reader
 * reports scrolling to the shared reading state, a timer copies the reading time from it for
 * display, and both feed the gauges. Accepting is possible once the gauges are full, the boxes are
 * confirmed and the email is valid; the evidence, the confirmations and the address are then sent
 * together.
 */
import { Alert, Badge, Button, Group, Progress, Stack, Text, TextInput } from '@mantine/core';
import { useInterval } from '@mantine/hooks';
import { useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import {
  areAllConfirmed,
  type Checked,
  checkboxesOf,
  MIN_DPA_READING_SECONDS,
  MIN_SCROLL_PERCENTAGE,
} from '#shared/agreements/agreements.ts';
import { isEmail } from '#shared/email.ts';
import { AgreementReader, ConfirmationBoxes, useReading } from '../agreements/reader.tsx';
import { notifySuccess, notifyWarning } from '../data/notifications.ts';
import { type AnswerOf, useAction } from '../data/operations.ts';

/** The data-processing agreement of the remote backup: read, tick, accept. */
export function RemoteBackupDpaPanel({ document }: { document: NonNullable<AnswerOf<'get-pending-dpa'>> }) {
  const { t } = useTranslation();
  const reading = useReading();
  // Wraps the reader so that the scroll button can reach its first child element, which must be
  // the one that scrolls. With another element in front, the button would do nothing useful.
  const frame = useRef<HTMLDivElement>(null);
  const [seconds, setSeconds] = useState(0);
  // The reading time is fetched once a second and put into state, which makes the time gauge move
  // even when the user does nothing.
  useInterval(() => setSeconds(reading.evidence().readingTimeSeconds), 1000, { autoInvoke: true });
  const [checked, setChecked] = useState<Checked>({});
  const [email, setEmail] = useState(document.doctor.email ?? '');
  const [isTouched, setIsTouched] = useState(false);
  const accept = useAction('accept-dpa', {
    // The action can succeed without the server having received the proof. In that case the
    // agreement is still to be accepted, so a warning appears instead of a success.
    onSuccess({ serverSuccess }) {
      if (serverSuccess)
        notifySuccess(t('dpa.accepted', 'La preuve DPA a été transmise au serveur et envoyée par email.'));
      else
        notifyWarning(
          t(
            'dpa.notSent',
            'Le serveur n’a pas reçu la preuve : le DPA reste à accepter. Réessayez dans un moment.',
          ),
        );
    },
  });
  const checkboxes = checkboxesOf(document.document_config);
  const doctorEmail = email.trim();
  // False when the address is valid, otherwise a message: one for an empty field, another for a
  // malformed address. Spaces around the address don't count, as the trimmed value is both checked
  // and sent.
  const emailError = doctorEmail
    ? !isEmail(doctorEmail) && t('dpa.badEmail', 'Adresse email invalide')
    : t('dpa.noEmail', 'Adresse email requise');
  // A share of 1 means that the requirement is met. Half the required time gives 0.5 and a bar at
  // 50; twice the time gives 2, which the bar caps at 100 and shows in green.
  const gauges = [
    {
      share: seconds / MIN_DPA_READING_SECONDS,
      label: t('dpa.time', 'Lecture {{seconds}}s / {{least}}s requis', {
        seconds,
        least: MIN_DPA_READING_SECONDS,
      }),
    },
    {
      share: reading.percentage / MIN_SCROLL_PERCENTAGE,
      label: t('dpa.scroll', 'Scroll {{percent}}% / {{least}}% requis', {
        percent: reading.percentage,
        least: MIN_SCROLL_PERCENTAGE,
      }),
    },
  ];
  // The email error blocks the accept button from the start but is shown only after the field has
  // lost focus, so an empty field isn't marked before the user has been there. The evidence is
  // read afresh at the click, because the seconds in state can be up to a second old.
  return (
    <Stack gap="md">
      <Group gap="sm">
        <Text fw={600}>{t('dpa.title', 'DPA – Service de sauvegarde à distance')}</Text>
        <Badge variant="light">
          {t('agreements.version', 'Version {{version}}', { version: document.version })}
        </Badge>
      </Group>
      <Alert p="sm" title={t('dpa.proof', 'Preuve juridique conforme RGPD et eIDAS')}>
        {t(
          'dpa.proofAbout',
          'Votre acceptation est enregistrée avec la preuve de lecture, horodatage et envoi automatique par email.',
        )}
      </Alert>
      <Stack h={360} ref={frame}>
        <AgreementReader html={document.text} onProgress={reading.onProgress} />
      </Stack>
      <Group>
        <Button
          variant="default"
          onClick={() => frame.current?.firstElementChild?.scrollBy({ top: 120, behavior: 'smooth' })}
        >
          {t('dpa.scrollDown', 'Faire défiler')}
        </Button>
        {gauges.map(({ share, label }, index) => (
          <Stack key={index} gap={4} flex={1}>
            <Text size="sm" c="dimmed">
              {label}
            </Text>
            <Progress
              size="sm"
              aria-label={label}
              value={Math.min(100, share * 100)}
              color={share >= 1 ? 'green' : undefined}
            />
          </Stack>
        ))}
      </Group>
      <ConfirmationBoxes
        checkboxes={checkboxes}
        checked={checked}
        onChange={setChecked}
        isRead={reading.isRead}
      />
      <TextInput
        maw="26rem"
        label={t('dpa.email', 'Email de réception du PDF signé')}
        placeholder="docteur@cabinet.lu"
        value={email}
        error={isTouched && emailError}
        onBlur={() => setIsTouched(true)}
        onChange={(event) => setEmail(event.currentTarget.value)}
      />
      <Group>
        <Button
          loading={accept.isPending}
          disabled={
            gauges.some(({ share }) => share < 1) || !areAllConfirmed(checkboxes, checked) || !!emailError
          }
          onClick={() =>
            accept.mutate({
              ...reading.evidence(),
              confirmations: checked,
              doctorEmail,
              documentId: document.id,
            })
          }
        >
          {t('dpa.accept', 'Accepter le DPA')}
        </Button>
      </Group>
    </Stack>
  );
}
