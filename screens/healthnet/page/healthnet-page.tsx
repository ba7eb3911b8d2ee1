/*
 * Switches between three lists under one toolbar, with the exchange notices above whichever is
 * shown. The chosen tab lives in the address, so a link or a reload comes back to the same list.
 */
import { Tabs } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { useSearchParams } from 'react-router';
import { ListPage } from '../../ui/pages/layouts.tsx';
import { ExchangeNotices } from './exchange-notices.tsx';
import { InvoicesList } from './invoices-list.tsx';
import { MemosList } from './memos-list.tsx';
import { PrescriptionsList } from './prescriptions-list.tsx';

/**
 * The keys are the values of the tab parameter as well as of the Tabs.Tab elements, so they must
 * change together.
 */
const tabs = { ordonnances: PrescriptionsList, memoires: MemosList, factures: InvoicesList };
type Tab = keyof typeof tabs;

/** The prescriptions of the practice's patients, and what of them was billed. */
export function HealthNetPage() {
  const { t } = useTranslation();
  // Choosing a tab writes a query with nothing but the tab, which drops a segment left by the fee
  // notes, and replaces the history entry.
  const [query, setQuery] = useSearchParams();
  const asked = query.get('tab');
  const tab: Tab = asked && asked in tabs ? (asked as Tab) : 'ordonnances';
  const List = tabs[tab];
  return (
    <ListPage
      toolbar={
        <Tabs value={tab} onChange={(chosen) => setQuery({ tab: chosen! }, { replace: true })}>
          <Tabs.List>
            <Tabs.Tab value="ordonnances">{t('healthNet.tabs.ordonnances', 'Ordonnances')}</Tabs.Tab>
            <Tabs.Tab value="memoires">{t('healthNet.tabs.memoires', 'Mémoires')}</Tabs.Tab>
            <Tabs.Tab value="factures">{t('healthNet.tabs.factures', 'Factures des patients')}</Tabs.Tab>
          </Tabs.List>
        </Tabs>
      }
    >
      <ExchangeNotices />
      <List />
    </ListPage>
  );
}
