/*
 * Shows the user's choices for a billing file whose fate the program can't settle itself, and
 * renders nothing for the rest. Two server actions carry the answers: one records whether the CNS
 * received a file whose upload is unknown, the other records a rejection with a typed reason. The
 * rejection goes in two steps, a button that opens a form and the form that sends it. A stopped
 * upload also shows its cause, worked out from the stored reason text.
 */
import { Alert, Button, Group, Stack, Text } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import type { HealthNetFile } from '#shared/healthnet/records.ts';
import { Refusal } from '../../data/bridge.ts';
import { useAction } from '../../data/operations.ts';
import { errorText } from '../../data/refusals.ts';
import { RejectionForm } from '../rejection-form.tsx';

/** What only the user can decide about a billing file: whether it arrived, or that the CNS has rejected it. */
export function FileSettling({ file }: { file: HealthNetFile }) {
  const { t } = useTranslation();
  const [isRejecting, setRejecting] = useState(false);
  const settle = useAction('settle-healthnet-billing');
  // The form closes on success alone, so a refused rejection leaves it open with the reason still
  // typed.
  const reject = useAction('reject-healthnet-billing', { onSuccess: () => setRejecting(false) });
  // A file already answered can't be rejected by hand, since the reply date shuts the first case.
  // A stopped upload can be, whatever its state.
  const mayReject = (file.state === 'sent' && !file.replyAt) || file.upload === 'stopped';
  // The unknown upload stays in by itself, as its question must show even where rejecting isn't
  // offered.
  if (!mayReject && file.upload !== 'unknown') return null;
  return (
    <Stack gap="lg">
      {file.upload === 'unknown' && (
        <Alert color="yellow">
          <Text mb="sm">
            {t(
              'healthNet.files.unknown',
              'La connexion s’est coupée pendant l’envoi. Demandez à la CNS si elle a reçu ce décompte.',
            )}
          </Text>
          <Group gap="sm">
            <Button
              variant="default"
              disabled={settle.isPending}
              onClick={() => settle.mutate({ id: file.id, received: true })}
            >
              {t('healthNet.files.wasReceived', 'Elle l’a reçu')}
            </Button>
            <Button
              variant="default"
              disabled={settle.isPending}
              onClick={() => settle.mutate({ id: file.id, received: false })}
            >
              {t('healthNet.files.notReceived', 'Non, le renvoyer')}
            </Button>
          </Group>
        </Alert>
      )}
      {file.upload === 'stopped' && <Stopped reason={file.rejectReason} />}
      {mayReject && !isRejecting && (
        <Button variant="default" style={{ alignSelf: 'start' }} onClick={() => setRejecting(true)}>
          {t('healthNet.files.reject', 'Rejeté par la CNS')}
        </Button>
      )}
      {isRejecting && (
        <RejectionForm
          onReject={(reason) => reject.mutateAsync({ id: file.id, reason })}
          onClose={() => setRejecting(false)}
        />
      )}
    </Stack>
  );
}

function Stopped({ reason }: { reason: string | null }) {
  const { t } = useTranslation();
  // The first part is dropped: 'a:b:c' gives code 'b' and detail 'c', and 'a:b' leaves the detail
  // empty. 'referenceTaken' has no colon, so it is matched as a whole below and its code is never
  // used.
  const [, code, detail = ''] = reason?.split(':') ?? [];
  return (
    <Alert color="red">
      {reason === 'referenceTaken'
        ? t(
            'healthNet.files.referenceTaken',
            'Un décompte du même mois est déjà chez la CNS sous votre code. Après la restauration d’une sauvegarde, attendez la réponse de la CNS : elle retire d’ici les mémoires déjà partis. Rejetez ce décompte seulement s’il reste après cette réponse, ou si l’autre vient d’un autre membre de l’association.',
          )
        : errorText(new Refusal(`healthnet:${code}`, { detail }))}
    </Alert>
  );
}
