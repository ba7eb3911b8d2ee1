import { SegmentedControl } from '@mantine/core';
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
  if (!mayReadRecords) return <CodeStatistics />;
  const tabs = (
    <SegmentedControl
      value={tab}
      onChange={setTab}
      data={[
        { value: 'consultations', label: t('invoiceTracking.consultations', 'Consultations') },
        { value: 'statistics', label: t('invoiceTracking.statistics', 'Statistiques') },
      ]}
    />
  );
  return tab === 'consultations' ? <DayOverview tabs={tabs} /> : <CodeStatistics tabs={tabs} />;
}
