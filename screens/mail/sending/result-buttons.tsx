/*
 * Ends a sending run with either a plain close button or a choice between closing and marking the
 * letters first. The unmarked letters are grouped by the operation that marks their kind, and
 * these groups decide which of the two is shown. Once marking has succeeded, the plain button
 * takes over.
 */
import { Button, Group, Text } from '@mantine/core';
import { useMutation } from '@tanstack/react-query';
import { useTranslation } from 'react-i18next';
import type { InvoiceEmailEligibility } from '#shared/mail/invoice-emails.ts';
import { notifyChanged, steps } from '../../billing/history/invoice-actions.ts';
import { notifyError } from '../../data/notifications.ts';
import { useRequest } from '../../data/operations.ts';

interface Props {
  /** What has left and isn't marked as sent yet. */
  unmarked: InvoiceEmailEligibility[];
  onClose(): void;
}

/** Closes the run. Letters that nobody marks would be listed, and mailed, again: it offers to mark them first. */
export function ResultButtons({ unmarked, onClose }: Props) {
  const { t } = useTranslation();
  const request = useRequest();
  // Each step has its own operation, so the ids are split by the kind of paper. A step without
  // letters adds no entry, which makes an empty `marks` mean that there is nothing to offer.
  const marks = Object.values(steps).flatMap(({ paper, operation }) => {
    const ids = unmarked.filter(({ kind }) => kind === paper).map(({ invoiceId }) => invoiceId);
    return ids.length ? { operation, ids } : [];
  });
  const mark = useMutation({
    onError: notifyError,
    mutationFn: async () => {
      let changes = 0;
      // The operations run one after the other and their counts are added up, so 3 and 2 changed
      // rows give one notice about 5.
      for (const { operation, ids } of marks) changes += (await request(operation, { ids })).changes;
      notifyChanged({ changes });
    },
  });
  const close = t('ui.close', 'Fermer');
  // `unmarked` can still hold the same letters after the marking, so success is checked as well.
  if (marks.length === 0 || mark.isSuccess) {
    return (
      <Group justify="end">
        <Button key="close" autoFocus onClick={onClose}>
          {close}
        </Button>
      </Group>
    );
  }
  return (
    <Group justify="end" gap="sm">
      <Text c="dimmed" mr="auto">
        {t('invoiceEmails.result.notMarked', 'Tant qu’elles ne sont pas marquées, elles restent à envoyer.')}
      </Text>
      <Button variant="default" onClick={onClose}>
        {close}
      </Button>
      <Button autoFocus loading={mark.isPending} onClick={() => mark.mutate()}>
        {t('invoiceEmails.send.mark', 'Les marquer comme envoyées')}
      </Button>
    </Group>
  );
}
