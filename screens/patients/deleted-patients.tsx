/*
 * Lists the deleted cards and restores them one at a time. `start` sends the request, and its
 * answer decides what follows: a success notice, a dialog about the app account, an offer to merge
 * with a newer card, or an error. The dialog's choice goes back through `start`, so a second
 * answer is treated just like the first. `held` links the two: it keeps the conflict for as long
 * as the dialog is open.
 */
import { Alert, Button, Group, Stack, Text } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import { fullName, joined } from '#shared/documents/people.ts';
import { formatMatricule } from '#shared/patients/matricule.ts';
import { Refusal } from '../data/bridge.ts';
import { notifyError, notifySuccess } from '../data/notifications.ts';
import { type AnswerOf, type InputOf, useAction, useAnswer } from '../data/operations.ts';
import { DataTable } from '../ui/lists/data-table.tsx';
import { useRowFilter } from '../ui/lists/row-filter.tsx';
import { confirm } from '../ui/pages/confirm.tsx';
import { Dialog } from '../ui/pages/dialog.tsx';
import { Empty } from '../ui/pages/states.tsx';
import { FamilyRelationsList, RelationsLimitation } from './form/family-relations-list.tsx';
import { numberOf } from './search/patient-line.tsx';
import { PatientName } from './search/patient-name.tsx';

type Removed = AnswerOf<'get-deleted-patients'>[0];
type Choice = InputOf<'restore-patient'>['appAccount'];
/**
 * Picks from the possible answers the one that reports a held account, so the dialog can read its
 * holder and family relations without further checks.
 */
type Held = Extract<AnswerOf<'restore-patient'>, { error: 'appAccountHeld' }>;

/** The deleted cards, each of which can be restored. */
export function DeletedPatientsPanel() {
  const { t } = useTranslation();
  const removed = useAnswer('get-deleted-patients', {});
  // `shown` holds the rows left by the filter; the count above the table is taken from it, not
  // from the full list.
  const [filter, shown] = useRowFilter(removed.data, (card) => [fullName(card), card.matricule, card.phone]);
  // The card is kept next to the answer because the second attempt needs both: the card's id and
  // the holder's.
  const [held, setHeld] = useState<{ card: Removed; by: Held } | null>(null);
  // One mutation serves all rows. The id in its variables tells which row's button shows the
  // loading state.
  const restore = useAction('restore-patient');
  const merge = useAction('restore-and-merge-patient', {
    done: t('practicePatients.merged', 'Les fiches sont réunies.'),
  });

  // The first attempt sends the card's id alone. After the dialog, the choice goes along with the
  // id of the holder the user was shown.
  const start = (card: Removed, appAccount?: Choice, holderPatientId?: number) => {
    // Closes the dialog before the new attempt. If the account is still contested, the new answer
    // opens it again with current details.
    setHeld(null);
    restore.mutate(
      { id: card.id, appAccount, holderPatientId },
      {
        // Conflicts arrive as ordinary answers with an `error`, not as failures, so they are
        // sorted out here. A `matriculeExists` without a `sameId` can't be merged and falls
        // through to the last branch, as the refusal `restore_matriculeExists`.
        onSuccess: (answer) => {
          if ('success' in answer) notifySuccess(t('deletedPatients.restored', 'Fiche restaurée.'));
          else if (answer.error === 'appAccountHeld') setHeld({ card, by: answer });
          else if (answer.error === 'matriculeExists' && answer.sameId) void offerMerge(card, answer.sameId);
          else notifyError(new Refusal(`restore_${answer.error}`));
        },
      },
    );
  };
  // `holderId` is the card that has this matricule now. The deleted card hasn't been restored at
  // this point.
  const offerMerge = async (card: Removed, holderId: number) => {
    const question = {
      title: t('practicePatients.mergeTitle', 'Réunir ces fiches en une ?'),
      message: t(
        'deletedPatients.mergeText',
        '{{patient}} a maintenant une nouvelle fiche avec ce matricule. Son ancien dossier y revient, et rien ne se perd.',
        { patient: fullName(card) },
      ),
      yes: t('deletedPatients.merge', 'Restaurer et réunir'),
    };
    // Declining sends nothing, and the card stays in the list. Agreeing restores and merges in a
    // single action, so `restore` isn't called again.
    if (await confirm(question)) merge.mutate({ id: card.id, holderId });
  };
  return (
    <>
      <Group mb="sm">
        {filter}
        <Text c="dimmed">
          {shown &&
            t('patientsPage.totalPatients', {
              count: shown.length,
              defaultValue_one: '{{count}} patient',
              defaultValue_other: '{{count}} patients',
            })}
        </Text>
      </Group>
      <DataTable<Removed>
        label={t('deletedPatients.title', 'Fiches supprimées')}
        rows={{ ...removed, data: shown }}
        empty={<Empty>{t('deletedPatients.none', 'Aucune fiche supprimée.')}</Empty>}
        keyOf={(card) => `${card.id} ${card.deleted_at}`}
        columns={[
          {
            title: t('patientsPage.table.fullName', 'Nom'),
            value: fullName,
            filterBy: fullName,
            show: (card) => (
              <PatientName surname={card.surname} fullName={fullName(card)} firstName={card.name} />
            ),
          },
          {
            title: t('patientsPage.table.matricule', 'Matricule'),
            value: numberOf,
            // Searches the stored matricule as well as the number shown in the column, so either
            // way of writing it finds the card.
            filterBy: (card) => `${card.matricule} ${numberOf(card)}`,
            width: '11rem',
          },
          {
            title: t('patientsPage.table.phone', 'Téléphone'),
            value: (card) => card.phone,
            filterBy: (card) => card.phone,
            width: '11rem',
          },
          {
            title: t('deletedPatients.deletedAt', 'Supprimée le'),
            // The column's value is the stored moment, while display and filter both use the
            // printed day. What the user types is thus compared with what he sees.
            value: (card) => card.deleted_at,
            show: (card) => printedDay(card.deleted_at),
            filterBy: (card) => printedDay(card.deleted_at),
            width: '10rem',
          },
        ]}
        actionsWidth="8rem"
        actions={(card) => (
          <Button
            size="compact-sm"
            variant="default"
            loading={restore.isPending && restore.variables.id === card.id}
            onClick={() => start(card)}
          >
            {t('deletedPatients.restore', 'Restaurer')}
          </Button>
        )}
      />
      {held && (
        <AccountChoice
          {...held}
          onClose={() => setHeld(null)}
          onChoose={(choice) => start(held.card, choice, held.by.holder.id)}
        />
      )}
    </>
  );
}

/** Asks which of two cards keeps the app account, and says what the other one loses. */
function AccountChoice(props: { card: Removed; by: Held; onChoose(choice: Choice): void; onClose(): void }) {
  // Closing or cancelling only clears `held`: no request is sent and the card stays deleted.
  // Cancel also has the initial focus, so pressing Enter right away changes nothing.
  const { t } = useTranslation();
  const { card, by, onChoose, onClose } = props;
  const patient = labelOf(card);
  // The holder comes with `maidenName`, but the label expects the spelling of a stored card,
  // `maiden_name`.
  const holder = labelOf({ ...by.holder, maiden_name: by.holder.maidenName });
  // Each text serves as the heading of an explanation and as the label of its button, so the two
  // can't drift apart.
  const withoutAccount = t('deletedPatients.restoreWithoutAccount', 'Restaurer sans le compte');
  const withAccount = t('deletedPatients.restoreWithAccount', 'Restaurer et reprendre le compte');
  return (
    <Dialog
      onClose={onClose}
      title={t('deletedPatients.appAccountHeldTitle', 'À qui est le compte de l’application des patients ?')}
      size="form"
    >
      <Stack>
        {by.holderChanged && (
          <Alert color="orange">
            {t('calendarLinks.changedMeanwhile', 'La situation a changé entre-temps. Vérifiez votre choix.')}
          </Alert>
        )}
        <Text>
          {t(
            'deletedPatients.appAccountHeldText',
            'Le compte de {{patient}} dans l’application des patients est maintenant celui de {{holder}}.',
            { patient, holder },
          )}
        </Text>
        <div>
          <Text fw={600}>{withoutAccount}</Text>
          <Text>
            {t('deletedPatients.restoreWithoutAccountHint', '{{holder}} garde le compte.', { holder })}
          </Text>
          <FamilyRelationsList relations={by.restoredFamilyRelations} dossier={patient} />
        </div>
        <div>
          <Text fw={600}>{withAccount}</Text>
          <Text>{t('deletedPatients.restoreWithAccountHint', '{{holder}} perd le compte.', { holder })}</Text>
          <FamilyRelationsList relations={by.holderFamilyRelations} dossier={holder} />
        </div>
        <RelationsLimitation />
        <Group justify="end" gap="sm">
          <Button variant="default" data-autofocus onClick={onClose}>
            {t('ui.cancel', 'Annuler')}
          </Button>
          <Button onClick={() => onChoose('withoutAccount')}>{withoutAccount}</Button>
          <Button color="orange" variant="light" onClick={() => onChoose('withAccount')}>
            {withAccount}
          </Button>
        </Group>
      </Stack>
    </Dialog>
  );
}

/**
 * A dash stands in when neither name nor matricule gives any text, so the sentences of the dialog
 * never have a gap.
 */
const labelOf = (card: Parameters<typeof fullName>[0] & { matricule: unknown }): string =>
  joined(' · ', fullName(card), formatMatricule(card.matricule)) || '—';
