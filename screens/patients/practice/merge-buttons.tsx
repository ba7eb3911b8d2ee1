/*
 * Shows a merge button for each doctor who has several cards in `all` that could belong to one
 * person. The cards are grouped by doctor and compared in pairs while rendering, and a click hands
 * the group to `merge`. That asks for confirmation, merges the cards two at a time and calls
 * `onMerged` once the last request has succeeded.
 */
import { Button } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { compareCards, personOf } from '#shared/patients/same-person.ts';
import { notifyError, notifySuccess } from '../../data/notifications.ts';
import { makeRequest } from '../../data/operations.ts';
import { useDoctorName } from '../../shell/context.ts';
import { confirm } from '../../ui/pages/confirm.tsx';
import type { PlacedCard } from './card-comparison.tsx';

/** Offers to merge two cards of one doctor, unless they are known to be different people. */
export function MergeButtons({ all, onMerged }: { all: readonly PlacedCard[]; onMerged(): void }) {
  const { t } = useTranslation();
  const nameOf = useDoctorName();
  const doctors = [...new Set(all.map(({ doctorCode }) => doctorCode))];
  const merge = async (doctor: string, [first, ...others]: readonly PlacedCard[]) => {
    const question = {
      title: t('practicePatients.mergeTitle', 'Réunir ces fiches en une ?'),
      message: t(
        'practicePatients.mergeMessage',
        'La fiche qui a le matricule reste et reprend tout le dossier : consultations, factures, documents.',
      ),
      yes: t('practicePatients.merge', 'Réunir'),
    };
    if (!first || !(await confirm(question))) return;
    try {
      // `id` follows the card that remains, which may be either of the two. With cards 5, 8 and 9,
      // if merging 5 and 8 answers 8, the next request must name 8 and 9. The requests therefore
      // have to run one after another.
      let id = first.patientId;
      for (const { patientId: otherId } of others)
        id = (await makeRequest('merge-patients', { id, otherId }, doctor)).patientId;
      notifySuccess(t('practicePatients.merged', 'Les fiches sont réunies.'));
      onMerged();
    } catch (error) {
      notifyError(error);
    }
  };
  return doctors.map((doctor) => {
    const cards = all.filter(({ doctorCode }) => doctorCode === doctor);
    // Compares each card with those before it, so three cards give the pairs 1-0, 2-0 and 2-1. A
    // single 'different' hides the button, and so does a card that is null, since it can't be
    // compared. Any other result lets the merge be offered.
    const isOne = cards.every(({ card }, place) =>
      cards
        .slice(0, place)
        .every(
          (other) => card && other.card && compareCards(personOf(card), personOf(other.card)) !== 'different',
        ),
    );
    return (
      cards.length > 1 &&
      isOne && (
        <Button key={doctor} onClick={() => merge(doctor, cards)}>
          {t('practicePatients.mergeAt', 'Réunir les fiches chez {{doctor}}', { doctor: nameOf(doctor) })}
        </Button>
      )
    );
  });
}
