/*
 * Offers two tools for Gestomed data behind tabs: an explorer for .dbf tables and the import of
 * its patient list. Both need the data at hand, so an installation that doesn't hold it gets a
 * notice in their place.
 */
import { Stack, Tabs } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useInstallation } from '../../shell/context.ts';
import { holdsData } from '../../shell/page.ts';
import { ListPage } from '../../ui/pages/layouts.tsx';
import { Empty } from '../../ui/pages/states.tsx';
import { ListSource } from '../lists/source-page.tsx';
import { TableExplorer } from './table-explorer.tsx';

/** The tables of Gestomed as they are, and its list of patients. */
export function GestomedToolsPage() {
  const { t } = useTranslation();
  // Decides between the tools and the notice that they are on the practice's server.
  const isHere = holdsData(useInstallation());
  const [tab, setTab] = useState<'viewer' | 'patients'>('viewer');
  // Comes after all hooks, since React needs the same hooks to run in each render.
  if (!isHere)
    return (
      <ListPage>
        <Empty>
          {t(
            'gestomedTools.onServer',
            'Les outils Gestomed sont sur le serveur du cabinet, avec les données.',
          )}
        </Empty>
      </ListPage>
    );
  // Only the chosen tab's content is mounted. Changing tabs therefore drops the folder and the
  // number of rows entered in the explorer.
  return (
    <ListPage
      toolbar={
        <Tabs value={tab} onChange={(value) => setTab(value as typeof tab)} flex={1}>
          <Tabs.List>
            <Tabs.Tab value="viewer">{t('praxisTools.viewer', 'Explorateur de tables')}</Tabs.Tab>
            <Tabs.Tab value="patients">{t('praxisTools.patients', 'Import fiches patients')}</Tabs.Tab>
          </Tabs.List>
        </Tabs>
      }
    >
      {tab === 'viewer' ? (
        <TableExplorer format=".dbf" />
      ) : (
        <Stack gap="xl">
          <ListSource kind="gestomed" />
        </Stack>
      )}
    </ListPage>
  );
}
