/*
 * Switches between three panels by the state of one tab bar in the toolbar. Only the chosen panel
 * is mounted, so what was typed, filtered or opened in a panel is gone once another tab is chosen.
 */
import { Tabs } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { ListPage } from '../ui/pages/layouts.tsx';
import { EditorLog } from './editor-log.tsx';
import { SqlPanel } from './sql-panel.tsx';
import { TableRows } from './table-rows.tsx';

/** A maintenance tool. Whatever is changed here acts at once, past all checks of the other pages. */
export function DbEditorPage() {
  const { t } = useTranslation();
  // The values are those of the tabs below and of the conditions at the end; one that matches none
  // leaves the page empty.
  const [tab, setTab] = useState<string | null>('tables');
  return (
    <ListPage
      toolbar={
        <Tabs value={tab} onChange={setTab} flex={1}>
          <Tabs.List>
            <Tabs.Tab value="tables">{t('dbEditor.tables', 'Tables')}</Tabs.Tab>
            <Tabs.Tab value="sql">{t('dbEditor.sql', 'SQL')}</Tabs.Tab>
            <Tabs.Tab value="log">{t('dbEditor.log', 'Journal')}</Tabs.Tab>
          </Tabs.List>
        </Tabs>
      }
    >
      {tab === 'tables' && <TableRows />}
      {tab === 'sql' && <SqlPanel />}
      {tab === 'log' && <EditorLog />}
    </ListPage>
  );
}
