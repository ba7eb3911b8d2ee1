/*
 * Draws one of two dialogs, chosen by `isAccepted`. The accepted case has a single button that
 * settles with true; otherwise the user reports what he found, true or false. Both cases go
 * through one mutation around `settle`, which notifies and closes on success and leaves the dialog
 * open with the reason on failure. `SendError`, which shows that reason, is also used by the
 * withdrawal question.
 */
import { Alert, Button, Checkbox, Group, SimpleGrid, Stack, Text } from '@mantine/core';
import { useMutation } from '@tanstack/react-query';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { notifySuccess } from '../../data/notifications.ts';
import { errorText } from '../../data/refusals.ts';
import { Dialog } from '../../ui/pages/dialog.tsx';

interface Props {
  /** The CNS confirmed, and only the recording is unfinished. */
  isAccepted: boolean;
  /**
   * Must reject on failure: a rejection keeps the dialog open and shows its text, while any
   * resolved value counts as settled and is otherwise ignored.
   */
  settle(received: boolean): Promise<unknown>;
  onClose(): void;
}

/** Settles a certificate or memoire whose transmission was interrupted, by what the user finds at the CNS. */
export function CnsTransmissionCheckModal({ isAccepted, settle, onClose }: Props) {
  const { t } = useTranslation();
  // Guards only the answer that records the document as sent. The opposite answer doesn't wait for
  // the tick.
  const [isVerified, setVerified] = useState(false);
  // One mutation serves all the buttons, so `isPending` blocks the second answer while the first
  // is under way, and `error` holds the latest failure whichever button caused it.
  const { mutate, isPending, error } = useMutation({
    mutationFn: (received: boolean) => settle(received),
    // The second parameter is the value given to `mutate`, so the message follows the answer
    // chosen: `mutate(false)` ends in the text about the released document.
    onSuccess(_, received) {
      notifySuccess(
        received
          ? t('cnsTransmission.savedAsSent', 'Le document est enregistré comme transmis à la CNS.')
          : t(
              'cnsTransmission.released',
              'Le document n’est plus bloqué : vous pouvez le modifier et l’envoyer à nouveau.',
            ),
      );
      // Reached only after `settle` has resolved.
      onClose();
    },
  });
  const title = isAccepted
    ? t('cnsTransmission.acceptedTitle', 'Enregistrement à terminer')
    : t('cnsTransmission.unknownTitle', 'Envoi CNS non confirmé');
  // While an answer is being saved, a request to close is swallowed. Otherwise the dialog could
  // vanish before a failure is shown, and the user would take the document for settled.
  return (
    <Dialog size="form" title={title} onClose={() => isPending || onClose()}>
      <Stack gap="lg">
        {isAccepted ? (
          <>
            <Text>
              {t(
                'cnsTransmission.acceptedText',
                'La CNS a reçu ce document, mais son enregistrement dans l’historique n’a pas été terminé.',
              )}
            </Text>
            <Group justify="end">
              <Button data-autofocus loading={isPending} onClick={() => mutate(true)}>
                {t('cnsTransmission.finish', 'Terminer l’enregistrement')}
              </Button>
            </Group>
          </>
        ) : (
          <>
            <Text>
              {t(
                'cnsTransmission.unknownText',
                'L’envoi a été interrompu : la CNS n’a pas confirmé la réception, il est possible qu’elle ne l’ait pas reçu. Vérifiez dans le MyGuichet du patient avant de choisir.',
              )}
            </Text>
            <Checkbox
              data-autofocus
              label={t('cnsTransmission.verifiedInMyGuichet', 'J’ai vérifié dans MyGuichet')}
              checked={isVerified}
              disabled={isPending}
              onChange={(event) => setVerified(event.currentTarget.checked)}
            />
            <SimpleGrid cols={2} spacing="lg" verticalSpacing="xs">
              <Button variant="default" disabled={!isVerified || isPending} onClick={() => mutate(true)}>
                {t('cnsTransmission.received', 'La CNS l’a reçu')}
              </Button>
              <Button variant="default" disabled={isPending} onClick={() => mutate(false)}>
                {t('cnsTransmission.notReceived', 'La CNS ne l’a pas reçu')}
              </Button>
              <Text size="sm" c="dimmed">
                {t(
                  'cnsTransmission.receivedHint',
                  'Il est enregistré comme transmis ; au besoin, annulez-le ensuite.',
                )}
              </Text>
              <Text size="sm" c="dimmed">
                {t(
                  'cnsTransmission.notReceivedHint',
                  'Il redevient un document non envoyé : vous pouvez le corriger et l’envoyer à nouveau.',
                )}
              </Text>
            </SimpleGrid>
          </>
        )}
        {error && <SendError text={errorText(error)} />}
      </Stack>
    </Dialog>
  );
}

/** The CNS's reasons come one per line. */
export const SendError = ({ text }: { text: string }) => (
  <Alert color="red" role="alert" style={{ whiteSpace: 'pre-line' }}>
    {text}
  </Alert>
);
