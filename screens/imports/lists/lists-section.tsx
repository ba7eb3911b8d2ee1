/*
 * Offers a link to the page of each list kind, below the patient sync. The links come straight
 * from listKinds, so a new kind appears here without a change. If a list is still under review, a
 * further link above them leads back to it.
 */
import { Anchor, Stack, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import { useAnswer } from '../../data/operations.ts';
import { Section } from '../../ui/pages/section.tsx';
import { PatientSync } from '../patient-sync.tsx';
import { listKinds, reviewPath } from './kinds.ts';

/** Lists of patients without their records. These also come in from a workstation. */
export function ListsSection() {
  const { t } = useTranslation();
  // Undefined until the answer is there, so the link to resume appears late instead of showing up
  // and vanishing.
  const isReviewed = useAnswer('is-list-reviewed', {}).data;
  return (
    <>
      <PatientSync />
      <Section title={t('personLists.title', 'Seulement les patients')}>
        <Text>
          {t(
            'personLists.about',
            'Une liste d’un autre programme ajoute ou complète des fiches, sans dossier médical. Vous la vérifiez avant.',
          )}
        </Text>
        {isReviewed && (
          <Anchor component={Link} to={reviewPath} underline="always" fw={600}>
            {t('personLists.resume', 'Reprendre la liste en cours de vérification')}
          </Anchor>
        )}
        <Stack gap="xs">
          {Object.values(listKinds).map(({ path, title }) => (
            <Anchor key={path} component={Link} to={path} underline="always">
              {t(title.key, title.french)}
            </Anchor>
          ))}
        </Stack>
      </Section>
    </>
  );
}
