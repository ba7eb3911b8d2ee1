import { Button, Group, Stack, Text } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import { fullName, joined } from '#shared/documents/people.ts';
import { formatMatricule } from '#shared/patients/matricule.ts';
import { Refusal } from '../data/bridge.ts';
import { notifyError, notifySuccess } from '../data/notifications.ts';
import { type AnswerOf, type InputOf, useAction, useAnswer } from '../data/operations.ts';
import { DataTable } from '../ui/data-table.tsx';
import { Dialog } from '../ui/dialog.tsx';
import { useRowFilter } from '../ui/row-filter.tsx';
import { Empty } from '../ui/states.tsx';
import { numberOf } from './patient-line.tsx';

type Removed = AnswerOf<'get-deleted-patients'>[0];
type Held = Extract<AnswerOf<'restore-patient'>, { error: 'appAccountHeld' }>;

/** The deleted cards, each of which can be restored. */
export function DeletedPatientsPanel() {
  const { t } = useTranslation();
  const removed = useAnswer('get-deleted-patients', {});
  const [filter, shown] = useRowFilter(removed.data, (card) => [fullName(card), card.matricule, card.phone]);
  const [held, setHeld] = useState<{ card: Removed; by: Held['holder'] } | null>(null);
  const restore = useAction('restore-patient');

  const start = (card: Removed, appAccount?: InputOf<'restore-patient'>['appAccount']) => {
    setHeld(null);
    restore.mutate(
      { id: card.id, appAccount },
      {
        onSuccess: (answer) => {
          if ('success' in answer) notifySuccess(t('deletedPatients.restored', 'Fiche restaurée.'));
          else if (answer.error === 'appAccountHeld') setHeld({ card, by: answer.holder });
          else notifyError(new Refusal(`restore_${answer.error}`));
        },
      },
    );
  };
  return (
    <>
      <Group mb="sm">{filter}</Group>
      <DataTable<Removed>
        label={t('deletedPatients.title', 'Fiches supprimées')}
        rows={{ ...removed, data: shown }}
        empty={<Empty>{t('deletedPatients.none', 'Aucune fiche supprimée.')}</Empty>}
        keyOf={(card) => `${card.id} ${card.deleted_at}`}
        columns={[
          { title: t('patientsPage.table.fullName', 'Nom'), value: fullName },
          { title: t('patientsPage.table.matricule', 'Matricule'), value: numberOf, width: '11rem' },
          { title: t('patientsPage.table.phone', 'Téléphone'), value: (card) => card.phone, width: '11rem' },
          {
            title: t('deletedPatients.deletedAt', 'Supprimée le'),
            value: (card) => card.deleted_at,
            show: (card) => printedDay(card.deleted_at),
            width: '9rem',
          },
          {
            title: '',
            value: () => null,
            show: (card) => (
              <Button
                size="compact-sm"
                variant="default"
                loading={restore.isPending && restore.variables.id === card.id}
                onClick={() => start(card)}
              >
                {t('deletedPatients.restore', 'Restaurer')}
              </Button>
            ),
            width: '8rem',
            align: 'end',
          },
        ]}
      />
      {held && (
        <Dialog
          onClose={() => setHeld(null)}
          title={t(
            'deletedPatients.appAccountHeldTitle',
            'À qui est le compte de l’application des patients ?',
          )}
          size="34rem"
        >
          <Stack>
            <Text>
              {t(
                'deletedPatients.appAccountHeldText',
                'Le compte de {{patient}} dans l’application des patients est maintenant celui de {{holder}}.',
                {
                  patient: labelOf(held.card),
                  holder: labelOf({ ...held.by, maiden_name: held.by.maidenName }),
                },
              )}
            </Text>
            <Group justify="end">
              <Button data-autofocus onClick={() => start(held.card, 'withoutAccount')}>
                {t('deletedPatients.restoreWithoutAccount', 'Restaurer sans le compte')}
              </Button>
              <Button color="orange" variant="light" onClick={() => start(held.card, 'withAccount')}>
                {t('deletedPatients.restoreWithAccount', 'Restaurer et reprendre le compte')}
              </Button>
            </Group>
          </Stack>
        </Dialog>
      )}
    </>
  );
}

const labelOf = (card: Parameters<typeof fullName>[0] & { matricule: unknown }): string =>
  joined(' · ', fullName(card), formatMatricule(card.matricule)) || '—';
