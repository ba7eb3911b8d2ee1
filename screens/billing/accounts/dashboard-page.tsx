/*
 * Draws the billing dashboard from one query. Its daily figures feed the two payment cards and the
 * chart, its yearly patient count the third card, and its sums by status the table of unpaid
 * invoices. The adding up happens here, so choosing another kind or period in the chart sends no
 * new query from this page. From the figures the user goes on to the day's payments in a dialog,
 * to the invoice history with a filter set, or to the other month-end pages.
 */
import {
  Anchor,
  Badge,
  Button,
  Card,
  Group,
  NavLink,
  SimpleGrid,
  Stack,
  Table,
  Tabs,
  Text,
  Title,
} from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Link } from 'react-router';
import {
  type ChartPeriod,
  chartBuckets,
  type DayFigures,
  unpaidStages,
} from '#shared/billing/accounts/dashboard.ts';
import type { InvoiceListStatus } from '#shared/billing/invoices/invoice-status.ts';
import { BarChart } from '../../charts/chart/bar-chart.tsx';
import { dateInWords } from '../../data/date-words.ts';
import { shownCount } from '../../data/numbers.ts';
import { type AnswerOf, useAnswer } from '../../data/operations.ts';
import { SegmentedControl } from '../../ui/forms/segmented-control.tsx';
import { WorkspacePage } from '../../ui/pages/layouts.tsx';
import { Answered } from '../../ui/pages/states.tsx';
import { useToday } from '../../ui/today.ts';
import { shownAmount } from '../history/amounts.ts';
import { monthEndPages } from './pages.ts';
import { PaymentsOfDay } from './report-dialog.tsx';

/**
 * Cuts the cents when they are zero: "50,00" becomes "50 €", while "12,50" keeps them. The space
 * before the sign is a non-breaking one, so the sign can't end up alone on the next line.
 */
const inEuros = (amount: number) => `${shownAmount(amount).replace(/,00$/, '')}\u00a0€`;

/** What came in, what was invoiced, and what is still owed. */
export function InvoiceDashboardPage() {
  const { t } = useTranslation();
  const today = useToday();
  // The day is part of the query's input, so when useToday gives a new day, the figures are asked
  // for again.
  const dashboard = useAnswer('get-billing-dashboard', { today });
  const payments = t('dashboard.payments', 'Paiements reçus');
  const year = t('dashboard.year', 'Année');
  const [isListing, setListing] = useState(false);
  return (
    <WorkspacePage mainAction={<ClosingOfDay />}>
      <Answered by={dashboard}>
        {({ days, patientsOfYear, unpaid }) => {
          // Adds up the payments of the days that pass the given test: with 100 on one day and 40
          // on another, a test that accepts only the second gives "40 €". Within the sum, payments
          // is the figure of a day and hides the translated title of the same name.
          const received = (isCounted: (day: string) => boolean) =>
            inEuros(days.reduce((sum, { day, payments }) => sum + (isCounted(day) ? payments : 0), 0));
          // The year card compares days as text. "2024-01-01" comes after "2024" because it is
          // longer with the same beginning, and "2023-12-31" comes before it, so the bare year is
          // enough as a lower limit.
          return (
            <Stack>
              <SimpleGrid cols={3}>
                <StatCard
                  title={payments}
                  period={t('dashboard.today', 'Aujourd’hui')}
                  value={received((day) => day === today)}
                  onOpen={() => setListing(true)}
                />
                <StatCard
                  title={payments}
                  period={year}
                  value={received((day) => day >= today.slice(0, 4))}
                />
                <StatCard
                  title={t('dashboard.patients', 'Patients facturés')}
                  period={year}
                  value={shownCount(patientsOfYear)}
                />
              </SimpleGrid>
              <Chart days={days} today={today} />
              <SimpleGrid cols={2}>
                <Unpaid unpaid={unpaid} />
                <Card p="sm">
                  {otherPages.map(({ path, title, about, icon: Icon }) => (
                    <NavLink
                      key={path}
                      component={Link}
                      to={path}
                      label={t(title.key, title.french)}
                      description={t(about.key, about.french)}
                      leftSection={<Icon size={20} stroke={1.6} />}
                    />
                  ))}
                </Card>
              </SimpleGrid>
            </Stack>
          );
        }}
      </Answered>
      {isListing && <PaymentsOfDay day={today} onClose={() => setListing(false)} />}
    </WorkspacePage>
  );
}

/**
 * The first of the month-end pages becomes the main button and the rest become the list of links,
 * so their order decides which page stands out. The list must not be empty, or the button has no
 * path to read.
 */
const trackingPage = monthEndPages[0]!;
const otherPages = monthEndPages.slice(1);

/** What was done today and not yet invoiced. */
function ClosingOfDay() {
  const { t } = useTranslation();
  // JSX takes a lower-case tag for an HTML element, so the icon component needs a capitalised name
  // here.
  const { path, title, icon: Icon } = trackingPage;
  return (
    <Button component={Link} to={path} leftSection={<Icon size={16} />}>
      {t(title.key, title.french)}
    </Button>
  );
}

/**
 * The texts arrive translated and formatted; the card does no calculation of its own.
 */
interface StatCardProps {
  title: string;
  period: string;
  value: string;
  /** Shows what is behind the figure. */
  onOpen?(): void;
}

function StatCard({ title, period, value, onOpen }: StatCardProps) {
  // Both forms of the card share this content. Without onOpen the colour is undefined and the
  // figure keeps the normal text colour.
  const content = (
    <>
      <Group justify="space-between">
        <Text c="dimmed">{title}</Text>
        <Badge variant="default">{period}</Badge>
      </Group>
      <Text fz="h1" fw={600} c={onOpen && 'var(--accent-text)'}>
        {value}
      </Text>
    </>
  );
  // Only a card that opens something becomes a button. The others stay plain, so the keyboard
  // doesn't stop on a card that does nothing.
  if (!onOpen) return <Card p="md">{content}</Card>;
  return (
    <Card p="md" component="button" type="button" ta="start" onClick={onOpen}>
      {content}
    </Card>
  );
}

function Chart({ days, today }: { days: readonly DayFigures[]; today: string }) {
  const { t } = useTranslation();
  const [kind, setKind] = useState<'payments' | 'invoices'>('payments');
  const [period, setPeriod] = useState<ChartPeriod>('week');
  // A date without a time is parsed as midnight UTC. Written in a time zone west of it, such a
  // label would show the day before, hence the fixed UTC. Over years the labels carry month and
  // year, otherwise day and month.
  const written: Intl.DateTimeFormatOptions = {
    month: 'short',
    timeZone: 'UTC',
    ...(period === 'year' ? { year: 'numeric' } : { day: 'numeric' }),
  };
  // The grouping into bars is done by chartBuckets. Here its labels become words and its amounts
  // the heights, in the order it gives them.
  const bars = chartBuckets(days, kind, period, today).map(({ label, amount }) => ({
    label: dateInWords(new Date(label), written),
    value: amount,
  }));
  // The title names both the list of tabs and the chart, so it has to follow the chosen kind. When
  // no bar has an amount other than zero, a sentence takes the place of the chart.
  const title = kind === 'payments' ? t('dashboard.revenue', 'Recettes') : t('dashboard.invoiced', 'Facturé');
  return (
    <Card p="md">
      <Group justify="space-between" mb="md">
        <Tabs value={kind} onChange={(chosen) => setKind(chosen as typeof kind)}>
          <Tabs.List aria-label={title}>
            <Tabs.Tab value="payments">{t('dashboard.paymentHistory', 'Paiements')}</Tabs.Tab>
            <Tabs.Tab value="invoices">{t('dashboard.invoiceHistory', 'Factures')}</Tabs.Tab>
          </Tabs.List>
        </Tabs>
        <SegmentedControl
          value={period}
          onChange={setPeriod}
          data={[
            { value: 'year', label: t('dashboard.year', 'Année') },
            { value: 'month', label: t('dashboard.month', 'Mois') },
            { value: 'week', label: t('dashboard.week', 'Semaine') },
          ]}
        />
      </Group>
      {bars.some(({ value }) => value) ? (
        <BarChart title={title} bars={bars} format={inEuros} height="clamp(12rem, 28vh, 19rem)" />
      ) : (
        <Text c="dimmed">{t('dashboard.noAmounts', 'Aucun montant sur cette période.')}</Text>
      )}
    </Card>
  );
}

function Unpaid({ unpaid }: Pick<AnswerOf<'get-billing-dashboard'>, 'unpaid'>) {
  const { t } = useTranslation();
  // Builds a table row for a group of statuses. The link hands the same statuses to the history
  // page as its filter, so the list opened there is chosen by the statuses counted here.
  const row = (label: string, statuses: readonly InvoiceListStatus[], fw?: number) => {
    // A group may match several entries: counts of 3 and 2 with amounts of 120 and 80 are shown as
    // 5 and 200. A group without entries shows zero instead of leaving its row out.
    const found = unpaid.filter(({ status }) => statuses.includes(status));
    return (
      <Table.Tr fw={fw}>
        <Table.Td>
          <Anchor
            component={Link}
            fw={fw}
            to="/invoices/history"
            state={{ filters: [{ id: 'invoice_status', value: statuses }] }}
          >
            {label}
          </Anchor>
        </Table.Td>
        <Table.Td ta="end">{shownCount(found.reduce((sum, { count }) => sum + count, 0))}</Table.Td>
        <Table.Td ta="end">{shownAmount(found.reduce((sum, { amount }) => sum + amount, 0))} €</Table.Td>
      </Table.Tr>
    );
  };
  // The total doesn't add up the rows above it. It passes the statuses of the stages as one list,
  // so an entry counts once even if two stages shared its status. A status that belongs to no
  // stage is left out of the total too.
  return (
    <Card p="md">
      <Title order={2}>{t('dashboard.unpaidSent', 'Factures envoyées et impayées')}</Title>
      <Table>
        <Table.Thead>
          <Table.Tr>
            <Table.Th>{t('dashboard.stage', 'Dernier envoi')}</Table.Th>
            <Table.Th ta="end">{t('dashboard.count', 'Nombre')}</Table.Th>
            <Table.Th ta="end">{t('dashboard.amount', 'Montant')}</Table.Th>
          </Table.Tr>
        </Table.Thead>
        <Table.Tbody>
          {row(t('dashboard.invoice', 'Facture'), unpaidStages.invoice)}
          {row(t('dashboard.rappel1', '1er rappel'), unpaidStages.rappel1)}
          {row(t('dashboard.rappel2', '2e rappel'), unpaidStages.rappel2)}
          {row(t('dashboard.tribunal', 'Mise en demeure'), unpaidStages.tribunal)}
          {row(t('dashboard.total', 'Total'), Object.values(unpaidStages).flat(), 600)}
        </Table.Tbody>
      </Table>
    </Card>
  );
}
