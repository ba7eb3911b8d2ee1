/*
 * Puts the three Gecamed tools on one page, with tabs in the toolbar and the chosen tool below. A
 * hint above the tool leads to the import page for what a further import can add.
 */
import { Anchor, Tabs, Text } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import { ListPage } from '../../ui/pages/layouts.tsx';
import { Collisions } from './collisions.tsx';
import { Comparison } from './comparison.tsx';
import { Templates } from './templates.tsx';

/**
 * The keys double as tab values and as the type of the state, so a new tool needs an entry here
 * and a tab with the same value.
 */
const tabs = { collisions: Collisions, comparison: Comparison, templates: Templates };

export function GecamedToolsPage() {
  const { t } = useTranslation();
  const [tab, setTab] = useState<keyof typeof tabs>('collisions');
  // Another tab means another component, so the tool left behind is unmounted and its typed folder
  // is gone.
  const Shown = tabs[tab];
  return (
    <ListPage
      toolbar={
        <Tabs value={tab} onChange={(value) => setTab(value as keyof typeof tabs)} flex={1}>
          <Tabs.List>
            <Tabs.Tab value="collisions">{t('gecamedTools.collisions', 'Matricules en double')}</Tabs.Tab>
            <Tabs.Tab value="comparison">{t('gecamedTools.comparison', 'Comparer les exports')}</Tabs.Tab>
            <Tabs.Tab value="templates">{t('gecamedTools.templates', 'Modèles')}</Tabs.Tab>
          </Tabs.List>
        </Tabs>
      }
    >
      <Text c="dimmed" mb="md">
        {t(
          'gecamedTools.runAgain',
          'Une période, des ordonnances manquantes ou les dents des factures s’ajoutent par un nouvel import, qui ne reprend que ce qui manque.',
        )}{' '}
        <Anchor component={Link} to="/misc/import" underline="always">
          {t('gecamedTools.toImport', 'Ouvrir l’import')}
        </Anchor>
      </Text>
      <Shown />
    </ListPage>
  );
}
