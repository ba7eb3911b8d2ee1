/*
 * Shows a fixed warning that laboratory results may be missing, with a button to the page that
 * shows the last collection. It checks nothing itself, so whoever displays it decides when the
 * warning holds.
 */
import { Button, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { useNavigate } from 'react-router';
import { Section } from '../ui/pages/section.tsx';

/** Without it, a folder that has gone would look like a day without results. */
export function CollectionAlert() {
  const { t } = useTranslation();
  const navigate = useNavigate();
  return (
    <Section title={t('miscPage.regibox', 'Résultats de laboratoire')}>
      <Text>
        {t('regiboxPage.alert', 'La dernière récupération n’a pas abouti. Des résultats peuvent manquer.')}
      </Text>
      <Button variant="default" w="fit-content" onClick={() => navigate('/practice/regibox')}>
        {t('regiboxPage.showLastRound', 'Voir la récupération')}
      </Button>
    </Section>
  );
}
