/*
 * Shows which of two editions is in use and offers the other one. The flag `isFull` from the
 * installation context drives the whole page: true stands for keeping records, false for billing.
 * The page holds no copy of it, so the texts change when the context does.
 */
import { Button, Group, Text } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import { useAction } from '../data/operations.ts';
import { useInstallation } from '../shell/context.ts';
import { SettingsPage } from '../ui/pages/layouts.tsx';
import { Section } from '../ui/pages/section.tsx';

/** Switches between the record-keeping and the billing edition. The windows follow without a restart. */
export function EditionSettingsPage() {
  const { t } = useTranslation();
  const { isFull } = useInstallation();
  const setIsFull = useAction('set-is-full');
  // The button names the edition to switch to, while the section below names the current one. With
  // `isFull` true the button sends false and the links to the Gecamed tools are shown as well.
  return (
    <SettingsPage
      mainAction={
        <Button loading={setIsFull.isPending} onClick={() => setIsFull.mutate({ isFull: !isFull })}>
          {isFull
            ? t('editionPage.toBilling', 'Basculer vers Corvantide')
            : t('editionPage.toRecords', 'Basculer vers Folvane patient')}
        </Button>
      }
    >
      <Section title={t('interfacePage.edition', 'Vuzo sert surtout à')}>
        <Text>
          {isFull
            ? t('interfacePage.records', 'Tenir les dossiers des patients')
            : t('interfacePage.billing', 'Faire les factures')}
        </Text>
      </Section>
      {isFull && (
        <Section title="Gecamed">
          <Group>
            <Button variant="default" component={Link} to="/misc/gecamed-tools">
              {t('patientZUVPage.importTemplates', 'Importer des modèles')}
            </Button>
            <Button variant="default" component={Link} to="/settings/data-gecamed-import">
              {t('patientZUVPage.importData', 'Importer des données')}
            </Button>
          </Group>
        </Section>
      )}
    </SettingsPage>
  );
}
