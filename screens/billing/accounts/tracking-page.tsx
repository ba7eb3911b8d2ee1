/*
 * Offers two views of billing, the consultations of a day and the statistics of codes. The tab bar
 * is built here and handed to the view, which places it, while the choice itself stays in this
 * component.
 */
import { Tabs } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { usePermission } from '../../shell/context.ts';
import { CodeStatistics } from './code-statistics.tsx';
import { DayOverview } from './day-overview.tsx';

/** What was done on a day and not yet invoiced, and how often each act is billed. */
export function InvoiceTrackingPage() {
  const { t } = useTranslation();
  const mayReadRecords = usePermission('patients.profile');
  const [tab, setTab] = useState<'consultations' | 'statistics'>('consultations');
  // Without this permission only the statistics are shown, and without tabs, so nothing leads to
  // the consultations. The return must stay below the hooks, which have to run on each render.
  if (!mayReadRecords) return <CodeStatistics />;
  const tabs = (
    <Tabs mb="sm" value={tab} onChange={(value) => setTab(value as typeof tab)}>
      <Tabs.List>
        <Tabs.Tab value="consultations">{t('invoiceTracking.consultations', 'Consultations')}</Tabs.Tab>
        <Tabs.Tab value="statistics">{t('invoiceTracking.statistics', 'Statistiques')}</Tabs.Tab>
      </Tabs.List>
    </Tabs>
  );
  // Only the chosen view is mounted, so state held inside a view is lost on a change of tab.
  return tab === 'consultations' ? <DayOverview tabs={tabs} /> : <CodeStatistics tabs={tabs} />;
}
