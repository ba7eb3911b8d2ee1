/*
 * Tells which imaging matters are waiting, with one sentence for each of three causes, and links
 * to the settings page. It asks the same three questions as the count in the feature definition,
 * so a new cause has to be added in both places.
 */
import { Button, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { useNavigate } from 'react-router';
import { useAnswer } from '../data/operations.ts';
import { usePermission } from '../shell/context.ts';
import { Section } from '../ui/pages/section.tsx';

/** Images wait for somebody's decision, and no record shows them until then. */
export function ImagingAlert() {
  const { t } = useTranslation();
  const navigate = useNavigate();
  const failed = useAnswer('count-failed-images', {}).data ?? 0;
  const questions = useAnswer('count-dicom-questions', {}).data ?? 0;
  // Two hooks are called inside the markup. Each stands to the left of its &&, so it runs on every
  // render; a condition placed before it would break the order of hooks.
  return (
    <Section title={t('imaging.title', 'Images des appareils')}>
      {failed > 0 && <Text>{t('imaging.alertFailed', 'Des images reçues n’ont pas pu être classées.')}</Text>}
      {questions > 0 && (
        <Text>
          {t(
            'imaging.alertReceiver',
            'La réception DICOM attend une décision : un nouvel appareil, par exemple.',
          )}
        </Text>
      )}
      {useAnswer('is-image-watcher-failing', {}).data && (
        <Text>
          {t(
            'imaging.alertFolders',
            'La dernière récupération des dossiers d’images n’a pas abouti sur ce poste.',
          )}
        </Text>
      )}
      {usePermission('settings.access') && (
        <Button variant="default" w="fit-content" onClick={() => navigate('/settings/external-scan')}>
          {t('imaging.showSettings', 'Voir les réglages')}
        </Button>
      )}
    </Section>
  );
}
