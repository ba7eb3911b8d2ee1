import { Button } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { confirm } from '../../ui/confirm.tsx';
import { makeRequest } from '../../ui/data.ts';
import { tellDone, tellFailed } from '../../ui/notice.ts';
import { wordRefusals } from '../../ui/refusals.ts';
import { text } from '../../ui/text.ts';
import { useDoctorName } from '../not-all-answered.tsx';
import type { PlacedCard } from './card-comparison.tsx';

/** Two cards of one doctor are two halves of a record. */
export function MergeButtons({ all }: { all: readonly PlacedCard[] }) {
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
      let id = first.patientId;
      for (const { patientId: otherId } of others)
        id = (await makeRequest('merge-patients', { id, otherId }, doctor)).patientId;
      tellDone(t('practicePatients.merged', 'Les fiches sont réunies.'));
    } catch (error) {
      tellFailed(error);
    }
  };
  return doctors.map((doctor) => {
    const cards = all.filter(({ doctorCode }) => doctorCode === doctor);
    return (
      cards.length > 1 && (
        <Button key={doctor} onClick={() => merge(doctor, cards)}>
          {t('practicePatients.mergeAt', 'Réunir les fiches chez {{doctor}}', { doctor: nameOf(doctor) })}
        </Button>
      )
    );
  });
}

wordRefusals({
  patients_differ: text(
    'practicePatients.differ',
    'Ces fiches sont celles de deux personnes : leurs noms ou leurs matricules diffèrent.',
  ),
});
