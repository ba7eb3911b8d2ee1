/*
 * Lists the CNS statements and lets the user create a new one or open one in a dialog. The invoice
 * lines answered by `get-releve-invoices` are grouped into statements by `statementsOf`, and the
 * table, the open dialog and the amount still due are all derived from that one result. Creating a
 * statement starts from a menu of payer kinds, and the server's reply decides which notification
 * is composed. Only the id of the open statement is kept in state.
 */
import { Button, Menu } from '@mantine/core';
import { IconChevronDown } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import {
  type CnsStatement,
  type StatementKind,
  statementPayerKinds,
  statementsOf,
} from '#shared/billing/cns-statements.ts';
import { printedDay, printedMoment, utcMoment } from '#shared/dates.ts';
import { joined } from '#shared/documents/people.ts';
import { notifySuccess, notifyWarning } from '../../data/notifications.ts';
import { useAction, useAnswer } from '../../data/operations.ts';
import { DataTable } from '../../ui/lists/data-table.tsx';
import { ListPage } from '../../ui/pages/layouts.tsx';
import { Empty } from '../../ui/pages/states.tsx';
import { shownAmount } from '../history/amounts.ts';
import { StatementDialog } from './statement-dialog.tsx';

/**
 * Adds up the invoices that carry no date of payment by the CNS. A missing total counts as 0: a
 * paid invoice of 80, an unpaid one of 50 and an unpaid one without a total give 0 + 50 + 0 = 50.
 */
const dueOf = ({ invoices }: CnsStatement) =>
  invoices.reduce(
    (sum, line) => sum + (line.invoice_paid_by_cns_at ? 0 : (line.invoice_total_amount ?? 0)),
    0,
  );

/** The statements by which the invoices of the CNS's own payers are billed and paid together. */
export function CnsStatementsPage() {
  const { t } = useTranslation();
  const lines = useAnswer('get-releve-invoices', {});
  // Stays undefined until the lines have loaded, so the table gets its loading and failure state
  // from `lines` and its rows from here.
  const statements = lines.data && statementsOf(lines.data);
  const [openId, setOpenId] = useState<number>();
  // Looked up again at each render, so the dialog shows the statement as last loaded, and it
  // disappears if the id is no longer in the list.
  const open = statements?.find(({ id }) => id === openId);
  const add = useAction('add-cns-releves', {
    onSuccess: ({ message, earlier, waiting }) => {
      // This part is needed in both outcomes, since older invoices can be waiting whether or not a
      // statement was created.
      const older =
        waiting > 0
          ? t('cnsRelevesPage.waiting', {
              defaultValue_one:
                '{{count}} facture plus ancienne attend : pour la reprendre, corrigez la période du premier relevé.',
              defaultValue_other:
                '{{count}} factures plus anciennes attendent : pour les reprendre, corrigez la période du premier relevé.',
              count: waiting,
            })
          : '';
      // `message` is either 'ok' or an object with the start of the period that was searched, so
      // the code below this branch may read `message.from`.
      if (message === 'ok') {
        const caughtUp =
          earlier > 0
            ? t('cnsRelevesPage.earlier', {
                defaultValue_one:
                  'Il reprend {{count}} facture d’une période précédente, que la CNS n’a pas payée.',
                defaultValue_other:
                  'Il reprend {{count}} factures d’une période précédente, que la CNS n’a pas payées.',
                count: earlier,
              })
            : '';
        // A statement that was created still gives a warning when older invoices were left out,
        // because the user has something to correct.
        const notify = older ? notifyWarning : notifySuccess;
        return notify(joined(' ', t('cnsRelevesPage.added', 'Relevé créé.'), caughtUp, older));
      }
      // The reply gives only the start of the period. Its end is the present moment, taken here.
      const period = { from: printedMoment(message.from), to: printedMoment(utcMoment()) };
      const none = t(
        'cnsRelevesPage.noInvoicesPeriod',
        'Aucune facture de ce type du {{from}} au {{to}} : le relevé n’a pas été créé.',
        period,
      );
      notifyWarning(joined(' ', none, older));
    },
  });
  return (
    <ListPage
      mainAction={
        <Menu position="bottom-end">
          <Menu.Target>
            <Button loading={add.isPending} rightSection={<IconChevronDown size={14} />}>
              {t('cnsRelevesPage.add', 'Nouveau relevé')}
            </Button>
          </Menu.Target>
          <Menu.Dropdown>
            {Object.entries(statementPayerKinds).map(([kind, { name }]) => (
              <Menu.Item key={kind} onClick={() => add.mutate({ kind: kind as StatementKind })}>
                {name}
              </Menu.Item>
            ))}
          </Menu.Dropdown>
        </Menu>
      }
    >
      <DataTable
        label={t('miscPage.cnsInvoices', 'Relevés CNS')}
        rows={{ ...lines, data: statements }}
        keyOf={({ id }) => id}
        onOpen={({ id }) => setOpenId(id)}
        empty={
          <Empty>
            {t(
              'cnsRelevesPage.none',
              'Un relevé réunit les factures en tiers payant écrites depuis le précédent.',
            )}
          </Empty>
        }
        columns={[
          {
            title: t('consultationsInvoices.number', 'N°'),
            width: '4rem',
            align: 'end',
            value: ({ id }) => id,
          },
          { title: t('cnsRelevesPage.kind', 'Type'), value: ({ kind }) => statementPayerKinds[kind].name },
          {
            title: t('taxesPage.period', 'Période'),
            width: '13.5rem',
            // The column's value is the end of the period alone, while the cell prints both ends.
            value: ({ to }) => to,
            show: ({ from, to }) => `${printedDay(from)} – ${printedDay(to)}`,
          },
          {
            title: t('dashboard.invoiceHistory', 'Factures'),
            width: '6.5rem',
            align: 'end',
            value: ({ invoices }) => invoices.length,
          },
          {
            title: t('dashboard.total', 'Total'),
            width: '7.5rem',
            align: 'end',
            value: ({ total }) => total,
            show: ({ total }) => shownAmount(total),
          },
          {
            title: t('taxesPage.openSum', 'Reste dû'),
            width: '7.5rem',
            align: 'end',
            value: dueOf,
            // A statement that is fully paid shows no amount instead of a zero, though its value
            // remains the number 0.
            show: (statement) => dueOf(statement) > 0 && shownAmount(dueOf(statement)),
          },
        ]}
      />
      {open && <StatementDialog statement={open} onClose={() => setOpenId(undefined)} />}
    </ListPage>
  );
}
