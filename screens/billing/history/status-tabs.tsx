/*
 * Filters the history by status, with buttons for some groups of statuses and a menu for single
 * ones. What is chosen isn't kept here: it is read from the view, and a click passes a new list of
 * statuses to change. The counts are asked for the period in view, so they follow the period
 * field. The list of unpaid statuses is also exported, for deciding which invoices can get a
 * reminder.
 */
import { Button, Group, Menu } from '@mantine/core';
import { IconChevronDown } from '@tabler/icons-react';
import { keepPreviousData } from '@tanstack/react-query';
import { useTranslation } from 'react-i18next';
import type { InvoiceListStatus } from '#shared/billing/invoices/invoice-status.ts';
import { shownCount } from '../../data/numbers.ts';
import { useAnswer } from '../../data/operations.ts';
import { type Text, text } from '../../data/text.ts';
import classes from './history.module.css';
import type { ViewProps } from './history-filters.tsx';
import { StatusMark, statusWords } from './status-mark.tsx';

type Statuses = readonly InvoiceListStatus[];

/** Whatever a patient or another payer still owes. */
export const unpaid: Statuses = [
  'invoice_not_sent',
  'invoice_sent',
  'ready_for_rappel1',
  'rappel1_sent',
  'ready_for_rappel2',
  'rappel2_sent',
  'ready_for_final',
  'tribunal_sent',
];

/** The statuses that call for action are tabs; the others are in the menu behind them. */
const tabs: readonly { title: Text; statuses: Statuses }[] = [
  { title: text('topToolbar.all', 'Toutes'), statuses: [] },
  { title: text('topToolbar.unpaid', 'Non payées'), statuses: unpaid },
  { title: text('topToolbar.new', 'À envoyer'), statuses: ['invoice_not_sent'] },
  { title: text('topToolbar.pidNotChecked', 'CNS'), statuses: ['pid_not_checked'] },
  { title: text('topToolbar.rappel1', '1er rappel'), statuses: ['ready_for_rappel1'] },
  { title: text('topToolbar.rappel2', '2e rappel'), statuses: ['ready_for_rappel2'] },
  { title: text('topToolbar.tribunal', 'Mise en demeure'), statuses: ['ready_for_final'] },
];
/**
 * In the menu even with a count of 0, unlike the rare ones below.
 */
const others: Statuses = [
  'paid',
  'invoice_sent',
  'rappel1_sent',
  'rappel2_sent',
  'tribunal_sent',
  'deleted',
  'Prefacture',
];
/** Offered only when there are invoices with that status. */
const rare: Statuses = ['pid_patient_due', 'pid_failed', 'Devis', 'estimation_sent', 'estimation_converted'];

/**
 * Shared by the tabs and the menu button, so that a choice made in the menu looks pressed like a
 * tab.
 */
const lookOf = (isShown: boolean) => ({
  'aria-pressed': isShown,
  variant: isShown ? 'light' : 'subtle',
  color: isShown ? undefined : 'gray',
});

/** The status filter, with the count of each. */
export function StatusTabs({ view, change }: ViewProps) {
  const { t } = useTranslation();
  const { of, from, to } = view.period;
  // An open bound is null in the period and becomes undefined here, which leaves it out of the
  // question.
  const window = { paidSince: from ?? undefined, paidUntil: to ?? undefined, daysOf: of };
  // While another period loads, the earlier counts stay, so the numbers don't vanish and tabs that
  // depend on them don't jump.
  const counts = useAnswer('get-invoices-count', window, { placeholderData: keepPreviousData }).data ?? [];
  // A status that is missing from the answer counts as 0, as does every status before the first
  // answer.
  const countOf = (status: InvoiceListStatus) =>
    counts.find(({ invoice_status }) => invoice_status === status)?.status_count ?? 0;
  // Compares the lists as text, so their order matters: a view with the unpaid statuses in another
  // order would press no tab. The empty list equals only itself, which is how the tab for all is
  // recognised.
  const isShown = (statuses: Statuses) => statuses.join() === view.statuses.join();
  const show = (statuses: Statuses) => change({ statuses });
  // A rare status that is chosen stays offered at 0, or the active filter would disappear from the
  // menu when the period changes.
  const offered = [...others, ...rare.filter((status) => countOf(status) || isShown([status]))];
  // Undefined while a tab is active or several statuses are chosen; the menu button then shows its
  // general name and isn't pressed.
  const other = offered.find((status) => isShown([status]));
  const otherWord = other && statusWords[other];
  return (
    <Group gap="xs" role="group" aria-label={t('columnsConfig.status', 'État')}>
      {tabs.map(({ title, statuses }) => {
        // With 3 invoices to send, 2 sent and nothing else owed, the unpaid tab shows 5. The tab
        // for all has no statuses to add up, so it gets no number.
        const count = statuses.reduce((sum, status) => sum + countOf(status), 0);
        // The CNS tab is left out at 0, but not while it is chosen, so that the active filter can
        // still be seen.
        if (statuses[0] === 'pid_not_checked' && !count && !isShown(statuses)) return null;
        // At 0 the element for the count is still there but empty; only the number is left out.
        return (
          <Button
            key={title.key}
            data-demo={`status ${statuses}`}
            className={classes.tab}
            {...lookOf(isShown(statuses))}
            onClick={() => show(statuses)}
          >
            {t(title.key, title.french)}
            {statuses.length > 0 && <span className={classes.count}>{count > 0 && shownCount(count)}</span>}
          </Button>
        );
      })}
      <Menu position="bottom-start">
        <Menu.Target>
          <Button
            data-demo="other-statuses"
            className={classes.tab}
            {...lookOf(other !== undefined)}
            rightSection={<IconChevronDown size={16} />}
          >
            {otherWord ? t(otherWord.key, otherWord.french) : t('topToolbar.statuses', 'Autres états')}
          </Button>
        </Menu.Target>
        <Menu.Dropdown>
          {offered.map((status) => (
            <Menu.Item
              key={status}
              data-demo={`status ${status}`}
              rightSection={<span className={classes.count}>{shownCount(countOf(status))}</span>}
              onClick={() => show([status])}
            >
              <StatusMark status={status} />
            </Menu.Item>
          ))}
        </Menu.Dropdown>
      </Menu>
    </Group>
  );
}
