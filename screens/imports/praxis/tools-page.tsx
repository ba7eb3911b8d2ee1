import { Stack, Tabs, Text, Title } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useInstallation } from '../../shell/context.ts';
import { ListPage } from '../../ui/layouts.tsx';
import { Empty } from '../../ui/states.tsx';
import { ImportSteps } from '../import-steps.tsx';
import { type CompletionKey, completions } from './completions.ts';

/** What completes an import from Praxis: each tab is an import that takes only what the first one has left out. */
export function PraxisToolsPage() {
  const { t } = useTranslation();
  const { isClient, doctor } = useInstallation();
  const [tab, setTab] = useState<CompletionKey>('physician');
  const { label, title = label, about, completion } = completions[tab];
  if (isClient)
    return (
      <ListPage>
        <Empty>
          {t('praxisTools.onServer', 'Les outils Praxis sont sur le serveur du cabinet, avec les données.')}
        </Empty>
      </ListPage>
    );
  return (
    <ListPage
      toolbar={
        <Tabs value={tab} onChange={(value) => setTab(value as CompletionKey)} flex={1}>
          <Tabs.List>
            {Object.entries(completions).map(([key, { label: name }]) => (
              <Tabs.Tab key={key} value={key}>
                {t(name.key, name.french)}
              </Tabs.Tab>
            ))}
          </Tabs.List>
        </Tabs>
      }
    >
      <Stack gap="xl">
        <div>
          <Title order={2}>{t(title.key, title.french)}</Title>
          <Text c="dimmed">{t(about.key, about.french)}</Text>
        </div>
        <ImportSteps key={`${doctor} ${tab}`} completion={completion} />
      </Stack>
    </ListPage>
  );
}
