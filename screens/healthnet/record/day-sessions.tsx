/*
 * Lists the sessions of one day, each with its act, its place in the course and how it is billed.
 * A memo comes first and is linked, then a note that the patient was invoiced, and only a session
 * with neither gets the button that opens the invoice dialog for its prescription.
 */
import { Anchor, Button, Group } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import type { DaySessions } from '../../billing/accounts/session-points.ts';
import { openHealthNetModal } from '../modals.ts';

/** A patient's sessions of a day among its invoices: the fee note that bills each, or the way to it. */
export function DaySessionList({ patientId, sessions }: DaySessions) {
  const { t } = useTranslation();
  // A position of 0 hides the whole count, while position 2 of a total of 6 reads "2 / 6".
  return sessions.map(({ sessionId, ordonnanceId, acte, position, total, memoId, memoNumber, invoiced }) => (
    <Group key={sessionId} gap="0 var(--mantine-spacing-sm)">
      <b>{acte}</b>
      {position > 0 && `${position} / ${total}`}
      {memoId ? (
        <Anchor
          component="button"
          type="button"
          onClick={() => openHealthNetModal('memo', { patientId, memoId })}
        >
          {t('healthNet.memo.number', 'Mémoire n° {{number}}', { number: memoNumber })}
        </Anchor>
      ) : invoiced ? (
        t('healthNet.sessions.invoiced', 'Facturée au patient')
      ) : (
        <Button
          size="compact-sm"
          variant="light"
          onClick={() => openHealthNetModal('invoice', { patientId, ordonnanceId })}
        >
          {t('healthNet.memo.create', 'Créer le mémoire')}
        </Button>
      )}
    </Group>
  ));
}
