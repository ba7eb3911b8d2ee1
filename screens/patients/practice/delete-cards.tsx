/*
 * Asks for confirmation and then deletes one or more cards of a person, each at its own doctor.
 * `DeleteCards` supplies the dialog with its title, and `Question` holds the form, its state and
 * the requests. What a deletion would cost is added up from the `usage` of the cards, which
 * decides the texts shown, whether a checkbox must be ticked and whether the delete button works.
 * On submit the cards are deleted one by one, the refusals are gathered into a single
 * notification, and the dialog closes either way.
 */
import { Button, Checkbox, Group, Stack, Text } from '@mantine/core';
import { type FormEvent, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { fullName } from '#shared/documents/people.ts';
import { euros } from '#shared/money.ts';
import { Refusal } from '../../data/bridge.ts';
import { notifySuccess, notifyWarning } from '../../data/notifications.ts';
import { makeRequest } from '../../data/operations.ts';
import { errorText } from '../../data/refusals.ts';
import { colon } from '../../data/text.ts';
import { useDoctorName } from '../../shell/context.ts';
import { Dialog } from '../../ui/pages/dialog.tsx';
import type { PlacedCard } from './card-comparison.tsx';

/** Deletes cards at one doctor or at several, once the user has seen what would lose its patient. */
export function DeleteCards(props: { cards: readonly PlacedCard[]; onClose(): void }) {
  const { t } = useTranslation();
  return (
    <Dialog
      onClose={props.onClose}
      title={t('patientsPage.deleteConfirmTitle', 'Supprimer la fiche de {{name}} ?', {
        name: fullName(props.cards[0]?.card ?? {}),
      })}
      size="form"
    >
      <Question {...props} />
    </Dialog>
  );
}

function Question({ cards, onClose }: { cards: readonly PlacedCard[]; onClose(): void }) {
  const { t } = useTranslation();
  const nameOf = useDoctorName();
  const [isAcknowledged, setAcknowledged] = useState(false);
  const [isDeleting, setDeleting] = useState(false);
  // A card whose `usage` is absent counts as 0, so this is a full total only while `isKnown` is
  // true: 2 invoices at one doctor and an unread card at another give 2.
  const invoices = cards.reduce((sum, { usage }) => sum + (usage?.invoices ?? 0), 0);
  const openAmount = cards.reduce((sum, { usage }) => sum + (usage?.openAmount ?? 0), 0);
  const doctors = cards.map(({ doctorCode }) => doctorCode);
  // A colleague whose card is deleted too passes the texts on.
  const keepers = new Set(
    cards.flatMap(({ usage }) => usage?.fixedDataKeepers.find((each) => !doctors.includes(each)) ?? []),
  );
  // One card without `usage` is enough to disable the delete button. A disabled submit button also
  // keeps Enter from submitting the form, and this is what lets `submit` read `usage!` without a
  // check.
  const isKnown = cards.every(({ usage }) => usage);

  const submit = async (event: FormEvent) => {
    // Without this the browser would send the form itself and reload the page.
    event.preventDefault();
    setDeleting(true);
    const refused: string[] = [];
    // Each card has its own try block, so a refusal doesn't stop the loop. Of three cards with the
    // second refused, the first and third are deleted and the warning has one line.
    for (const { doctorCode, patientId: id, usage } of cards) {
      try {
        // `force` is decided for each card, not from the total: with 2 invoices at one doctor and
        // none at the other, only the first request carries true.
        const { deleted } = await makeRequest(
          'delete-patient',
          { id, force: usage!.invoices > 0 },
          doctorCode,
        );
        // An answer that deleted nothing is turned into an error inside the try block, so that
        // it's listed with the doctor's name like other refusals.
        if (!deleted) throw new Refusal('patient_missing');
      } catch (error) {
        refused.push(`${nameOf(doctorCode)}${colon()} ${errorText(error)}`);
      }
    }
    // Success is announced only if no card was refused; a partial deletion shows just the warning.
    if (refused.length) notifyWarning(refused.join('\n'));
    else notifySuccess(t('practicePatients.delete.done', 'Fiche supprimée.'));
    onClose();
  };
  return (
    <form onSubmit={submit}>
      <Stack>
        <Text>{doctors.map(nameOf).join(', ')}</Text>
        {keepers.size > 0 && (
          <Text>
            {t(
              'practicePatients.delete.fixedDataMove',
              'Ses données fixes, allergies comprises, et ses traitements chroniques passent sur sa fiche chez {{doctors}}.',
              { doctors: [...keepers].map(nameOf).join(', ') },
            )}
          </Text>
        )}
        {!isKnown && (
          <Text c="red">
            {t('practicePatients.delete.usageFailed', 'Ce qui dépend de la fiche n’a pas pu être lu.')}
          </Text>
        )}
        {openAmount > 0 && (
          <Text>
            {t('practicePatients.delete.openAmount', 'Il reste {{amount}} € à payer sur ses factures.', {
              amount: euros(openAmount),
            })}
          </Text>
        )}
        {invoices > 0 && (
          <Checkbox
            label={t('practicePatients.delete.acknowledgeOrphanInvoices', {
              count: invoices,
              defaultValue_one: '{{count}} facture restera sans patient',
              defaultValue_other: '{{count}} factures resteront sans patient',
            })}
            checked={isAcknowledged}
            onChange={(event) => setAcknowledged(event.currentTarget.checked)}
          />
        )}
        <Group justify="end">
          <Button variant="default" data-autofocus onClick={onClose}>
            {t('ui.cancel', 'Annuler')}
          </Button>
          <Button
            type="submit"
            color="red"
            loading={isDeleting}
            disabled={!isKnown || (invoices > 0 && !isAcknowledged)}
          >
            {t('commonButtons.delete', 'Supprimer')}
          </Button>
        </Group>
      </Stack>
    </form>
  );
}
