/*
 * Renders the board settings as tabs whose selection lives in the URL's `tab` parameter, so a link
 * or a reload opens the same tab. A single query supplies the settings to the sections of the two
 * built-in tabs. Further tabs come from the `taskSettingsTabs` extension point; their content gets
 * empty props and so nothing of that answer.
 */
import { Stack, Tabs } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { useSearchParams } from 'react-router';
import { useAnswer } from '../../data/operations.ts';
import { SlotContent, useExtensions } from '../../shell/extensions.tsx';
import { SettingsPage } from '../../ui/pages/layouts.tsx';
import { Answered } from '../../ui/pages/states.tsx';
import { taskSettingsTabs } from '../extension-points.ts';
import { BoardsSection } from './boards-section.tsx';
import { InstructionsSection } from './instructions-section.tsx';
import { LabelsSection } from './labels-section.tsx';
import { RoutingSection } from './routing-section.tsx';

/** The settings of the task board, for the whole practice. */
export function BoardSettingsPage() {
  const { t } = useTranslation();
  const [query, setQuery] = useSearchParams();
  const further = useExtensions(taskSettingsTabs);
  const answer = useAnswer('get-task-settings', {});
  const asked = query.get('tab') ?? '';
  // The URL may hold anything, so only a known name is taken. `?tab=regibox` stays, while a
  // missing, misspelt or unregistered name becomes `board`; otherwise `Tabs` would get a value
  // that matches no panel.
  const tab = ['regibox', ...further.map(({ tab }) => tab)].includes(asked) ? asked : 'board';
  // Choosing the board clears the query instead of writing `tab=board`. `replace` keeps tab
  // changes out of the history, so Back leaves the page. With `keepMounted` off, a panel loses its
  // local state when another tab is chosen.
  return (
    <SettingsPage>
      <Answered by={answer}>
        {({ settings }) => (
          <Tabs
            value={tab}
            keepMounted={false}
            onChange={(chosen) =>
              setQuery(chosen && chosen !== 'board' ? { tab: chosen } : {}, { replace: true })
            }
          >
            <Tabs.List mb="lg">
              <Tabs.Tab value="board">{t('tasks.board.setBoard', 'Tableau')}</Tabs.Tab>
              <Tabs.Tab value="regibox">{t('miscPage.regibox', 'Résultats de laboratoire')}</Tabs.Tab>
              {further.map(({ tab, label }) => (
                <Tabs.Tab key={tab} value={tab}>
                  {t(label.key, label.french)}
                </Tabs.Tab>
              ))}
            </Tabs.List>
            <Tabs.Panel value="board">
              <Stack gap="xl">
                <BoardsSection settings={settings} />
                <LabelsSection settings={settings} />
                <InstructionsSection settings={settings} />
              </Stack>
            </Tabs.Panel>
            <Tabs.Panel value="regibox">
              <RoutingSection settings={settings} />
            </Tabs.Panel>
            {further.map((slot) => (
              <Tabs.Panel key={slot.tab} value={slot.tab}>
                <SlotContent slot={slot} props={{}} />
              </Tabs.Panel>
            ))}
          </Tabs>
        )}
      </Answered>
    </SettingsPage>
  );
}
