/*
 * Shows one tab at a time: a browser for `.db` tables, a patient list import, or one of the
 * imports described in `completions`. The tab strip and the body follow the same `tab` state,
 * which holds either a fixed name or a key of `completions`, so each entry there gets its tab from
 * `labels` and its page from `Completing`. Where the installation does not hold the data, a notice
 * takes the place of it all.
 */
import { Stack, Tabs, Text, Title } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { text } from '../../data/text.ts';
import { useInstallation } from '../../shell/context.ts';
import { holdsData } from '../../shell/page.ts';
import { ListPage } from '../../ui/pages/layouts.tsx';
import { Empty } from '../../ui/pages/states.tsx';
import { ImportSteps } from '../import-steps.tsx';
import { ListSource } from '../lists/source-page.tsx';
import { TableExplorer } from '../tables/table-explorer.tsx';
import { type CompletionKey, completions } from './completions.ts';

type Tab = 'viewer' | CompletionKey | 'patients';

/**
 * Built once when the module loads, so it keeps key and French text and leaves the translation to
 * the render, where the language is known. The order of the properties is the order of the tabs.
 */
const labels = Object.entries({
  viewer: text('praxisTools.viewer', 'Explorateur de tables'),
  ...Object.fromEntries(Object.entries(completions).map(([key, { label }]) => [key, label])),
  patients: text('praxisTools.patients', 'Import fiches patients'),
});

/** The tables of Praxis as they are, and what completes an import from it. */
export function PraxisToolsPage() {
  const { t } = useTranslation();
  const installation = useInstallation();
  const { doctor } = installation;
  const [tab, setTab] = useState<Tab>('viewer');
  // Stands after the hooks, because React needs the same hooks to run in each render, whichever
  // page comes out.
  if (!holdsData(installation))
    return (
      <ListPage>
        <Empty>
          {t('praxisTools.onServer', 'Les outils Praxis sont sur le serveur du cabinet, avec les données.')}
        </Empty>
      </ListPage>
    );
  // The key joins doctor and tab, so a change of either mounts `Completing` anew and no step of
  // one import carries over into another.
  return (
    <ListPage
      toolbar={
        <Tabs value={tab} onChange={(value) => setTab(value as Tab)} flex={1}>
          <Tabs.List>
            {labels.map(([key, label]) => (
              <Tabs.Tab key={key} value={key}>
                {t(label.key, label.french)}
              </Tabs.Tab>
            ))}
          </Tabs.List>
        </Tabs>
      }
    >
      {tab === 'viewer' ? (
        <TableExplorer format=".db" />
      ) : tab === 'patients' ? (
        <Stack gap="xl">
          <ListSource kind="praxis" />
        </Stack>
      ) : (
        <Completing key={`${doctor} ${tab}`} tab={tab} />
      )}
    </ListPage>
  );
}

/** An import that takes only what the first one has left out. */
function Completing({ tab }: { tab: CompletionKey }) {
  const { t } = useTranslation();
  // An entry without a title of its own uses the label of its tab as heading.
  const { label, title = label, about, completion } = completions[tab];
  return (
    <Stack gap="xl">
      <div>
        <Title order={2}>{t(title.key, title.french)}</Title>
        <Text c="dimmed">{t(about.key, about.french)}</Text>
      </div>
      <ImportSteps completion={completion} />
    </Stack>
  );
}
