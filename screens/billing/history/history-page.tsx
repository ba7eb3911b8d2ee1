/*
 * Runs the invoice history page: the view's filters become a search, the search yields a list of
 * keys, and the table, side panel, toolbar and keyboard act on that list. Two selections exist
 * side by side, the one chosen row and the set of marked rows, each with its own actions; marked
 * rows take precedence in toolbar and shortcuts. Actions that need a dialog put their invoices
 * into state here, and the dialog is rendered from it. Moving from the search field to the results
 * goes through `goal`, which waits until the list matches what was typed.
 */
import { Button, Text } from '@mantine/core';
import { useDebouncedValue } from '@mantine/hooks';
import { IconX } from '@tabler/icons-react';
import { type KeyboardEvent, useEffect, useLayoutEffect, useMemo, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useNavigate } from 'react-router';
import { readInvoiceData } from '#shared/billing/invoices/invoice-data.ts';
import type { HistoryKey, InvoiceHistoryRow } from '#shared/billing/invoices/invoice-history.ts';
import { linesFrom } from '#shared/billing/line-sources.ts';
import { notifyError } from '../../data/notifications.ts';
import { shownCount } from '../../data/numbers.ts';
import { useAnswer, useRequest } from '../../data/operations.ts';
import { Slots } from '../../shell/extensions.tsx';
import { ListPage } from '../../ui/pages/layouts.tsx';
import { Answered, Empty } from '../../ui/pages/states.tsx';
import { BankButton } from '../bank/bank-button.tsx';
import { invoiceEmailDialog } from '../email-points.ts';
import { useInvoiceFlow } from '../entry/invoice-window.tsx';
import { useNewInvoiceDialog } from '../entry/new-invoice-point.ts';
import { invoicePages } from '../entry/payment/classic-invoice.ts';
import { memoireCancelling } from '../memoire-points.ts';
import { ActionButtons } from './action-buttons.tsx';
import { BulkDates } from './bulk-dates.tsx';
import classes from './history.module.css';
import { HistoryFilters } from './history-filters.tsx';
import { useFoundInvoices, useInvoiceNumber } from './history-rows.ts';
import { HistoryTable } from './history-table.tsx';
import { everything, searchOf, useHistoryView } from './history-view.ts';
import { type ChosenInvoices, useInvoiceActions } from './invoice-actions.ts';
import { InvoicePanel } from './invoice-panel.tsx';
import { PrintModal } from './print-modal.tsx';
import { StatusTabs } from './status-tabs.tsx';

/** The search's debounce delay. */
const TYPING_MS = 80;

/** The doctor's invoices: search, follow-up of payments, reprints and corrections. */
export function InvoiceHistoryPage() {
  const { t } = useTranslation();
  const [view, change] = useHistoryView();
  const [typed] = useDebouncedValue(view.text, TYPING_MS);
  // The whole list is back as soon as the search is cleared.
  const text = view.text && typed;
  const { idOf } = useInvoiceNumber();
  const search = searchOf({ ...view, text }, idOf(text));
  // The serialized search serves as the identity of the list. Comparing it with `wholeList` tells
  // whether any filter is active.
  const list = JSON.stringify(search);
  const found = useFoundInvoices(search, list === wholeList);
  // Holds what the user marked, while `marked` below is the part still found. With 1, 2 and 3
  // marked and the keys 2, 3 and 4 found, the actions get 2 and 3.
  const [everMarked, setMarked] = useState<ReadonlySet<HistoryKey>>(new Set());
  // A paid or reminded invoice may have left the list.
  const marked = useMemo(
    () => new Set(everMarked.size ? found.data?.keys.filter((key) => everMarked.has(key)) : []),
    [found.data, everMarked],
  );
  // Clear the selection when the filter changes, so that it never holds hidden rows.
  useEffect(
    () => setMarked((before) => (before.size ? new Set() : before)),
    [JSON.stringify({ ...search, order: null, descending: null })],
  );
  // This state and the next two each hold the invoices for one dialog. Null means closed, so
  // closing a dialog is setting it back to null.
  const [printed, setPrinted] = useState<ChosenInvoices | null>(null);
  const [cancelled, setCancelled] = useState<InvoiceHistoryRow[] | null>(null);
  const [mailed, setMailed] = useState<ChosenInvoices | null>(null);
  const page = useRef<HTMLDivElement>(null);
  // Looks elements up at the moment of use, since the grid and the buttons come and go with the
  // list, the panel and the toolbar. It yields nothing if the part is not rendered.
  const part = (selector: string) => page.current?.querySelector<HTMLElement>(selector);
  const searchField = useRef<HTMLInputElement>(null);

  const request = useRequest();
  const { openInvoice, paymentModal } = useInvoiceFlow();
  // Starts an invoice from a stored preview: loads it, turns its lines into invoice lines that
  // carry their source, and opens the invoice flow for the same patient. A failed request ends in
  // a notification.
  const bill = (invoicePreviewId: number) =>
    request('get-invoice-preview', { id: invoicePreviewId }).then(
      ({ patient_id, invoice_created_at, invoice_data }) => {
        // The preview's id and creation time go along, so the new lines are built with a reference
        // to where they came from.
        const source = { kind: 'preview', id: invoicePreviewId, created_at: invoice_created_at };
        const codesCNS = linesFrom(source, readInvoiceData(invoice_data)?.lines ?? []);
        void openInvoice({ flow: 'invoice', state: { patientId: patient_id, codesCNS } });
      },
      notifyError,
    );

  // Fetched by its key and not taken from the list, so the row's status does not depend on the
  // list. Without a choice the query is disabled.
  const chosen = useAnswer(
    'get-invoice-rows',
    { keys: view.chosen === null ? [] : [view.chosen] },
    { enabled: view.chosen !== null },
  );
  const actionsOfChosen = useInvoiceActions({
    keys: view.chosen === null ? [] : [view.chosen],
    status: chosen.data?.[0]?.invoice_status,
    onPrint: setPrinted,
    onEmail: setMailed,
    onBill: bill,
    onCancelAtCns: setCancelled,
    // The chosen row stays chosen after an action, unlike the marks below, which are cleared.
    onDone: () => {},
  });
  // A common status for the marked rows is known only if the filter holds exactly one. With none
  // or several it is left undefined.
  const actionsOfMarked = useInvoiceActions({
    keys: [...marked],
    status: view.statuses.length === 1 ? view.statuses[0] : undefined,
    onPrint: setPrinted,
    onEmail: setMailed,
    onBill: bill,
    onCancelAtCns: setCancelled,
    onDone: () => setMarked(new Set()),
  });

  // Enter during fast typing must act on the new result, not on the list that is still shown.
  const [goal, setGoal] = useState<'list' | 'row' | null>(null);
  const goToList = () => setGoal('list');
  // Two delays must be over: the debounce, so that the search uses the full text, and the request,
  // so that the rows are not those of the previous search. With `mul` typed and `mu` still
  // searched, this is false.
  const isFound = text === view.text && !found.isPlaceholderData;
  // Synchronous, so that the next key already reaches the row.
  useLayoutEffect(() => {
    // Runs again when either dependency changes, so a goal set too early simply waits here until
    // the result has arrived.
    if (!goal || !isFound) return;
    // Cleared before acting, so that one key press moves the focus once and a later search does
    // not pull it out of the field.
    setGoal(null);
    // An invoice already chosen is kept; otherwise the first one found is taken, or null if the
    // list is empty. The goal `list` leaves the panel as it was, and `row` opens it.
    change({
      chosen: view.chosen ?? found.data?.keys[0] ?? null,
      isOpen: view.isOpen || goal === 'row',
    });
    part('[role=grid]')?.focus();
  }, [goal, isFound]);
  // A button disappears once its action is done, and the focus would be lost with it.
  useEffect(() => {
    // Browsers hand the focus to the body when the focused element is removed. Checking for that
    // leaves the focus alone wherever the user has put it elsewhere.
    if (chosen.data && document.activeElement === document.body) part('[role=grid]')?.focus();
  }, [chosen.data]);
  // Receives the keys that bubble up from the list. Escape and Tab are handled first, then keys
  // with modifiers are let go, and the rest may start a search or trigger the shortcut of an
  // action.
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.key === 'Escape') change({ isOpen: false });
    if (event.key === 'Tab' && !event.shiftKey && event.target === part('[role=grid]')) {
      // Enter on a row focuses its next action: recording a payment, if one is due.
      const next = part('[data-pays] button:enabled') ?? part('[data-actions] button');
      // Prevented only if there is a button to go to, otherwise Tab moves on as usual.
      if (next) event.preventDefault();
      next?.focus();
    }
    // Leaves browser shortcuts such as Ctrl+C alone, and a key held down does not run its action
    // again and again.
    if (event.ctrlKey || event.metaKey || event.altKey || event.repeat) return;
    // The field marks its text as it gets the focus, so the key replaces it.
    if (event.target === part('[role=grid]') && /^[\p{L}\d]$/u.test(event.key)) searchField.current?.focus();
    // The same order as in the toolbar: as soon as rows are marked, shortcuts apply to them and
    // not to the chosen row.
    const actions = marked.size ? actionsOfMarked : actionsOfChosen;
    const action = actions.find(({ shortcut }) => shortcut === event.key);
    if (!action) return;
    event.preventDefault();
    action.run();
  };
  // Marking swaps the status tabs for the bulk actions. History keys are not always numbers, and
  // `BulkDates` works on invoice ids, so the other keys are filtered out for it.
  const toolbar = marked.size ? (
    <>
      <Text fw={600}>
        {t('invoiceHistory.marked', {
          defaultValue_one: '{{shown}} sélectionnée',
          defaultValue_other: '{{shown}} sélectionnées',
          count: marked.size,
          shown: shownCount(marked.size),
        })}
      </Text>
      <ActionButtons actions={actionsOfMarked} />
      <BulkDates
        ids={[...marked].filter((key) => typeof key === 'number')}
        statuses={view.statuses}
        onDone={() => setMarked(new Set())}
      />
      <Button variant="subtle" onClick={() => setMarked(new Set())}>
        {t('invoiceHistory.unmark', 'Tout désélectionner')}
      </Button>
    </>
  ) : (
    <>
      <StatusTabs view={view} change={change} />
      {list !== wholeList && (
        <Button
          variant="subtle"
          ml="auto"
          flex="none"
          data-demo="reset-filters"
          leftSection={<IconX size={16} />}
          onClick={() => change(everything)}
        >
          {t('topToolbar.resetTooltip', 'Effacer les filtres')}
        </Button>
      )}
    </>
  );
  // Needs both the open flag and a chosen row. Listing a patient from here resets the other
  // filters but keeps this invoice chosen and the panel open.
  const panel = view.isOpen && view.chosen !== null && (
    <InvoicePanel
      historyKey={view.chosen}
      actions={<ActionButtons actions={actionsOfChosen} isTight />}
      onClose={() => {
        change({ isOpen: false });
        // The close button vanishes together with the panel, so the focus is sent to the list,
        // where the arrow keys work on.
        goToList();
      }}
      onListPatient={(patientId) => change({ ...everything, patientId, chosen: view.chosen, isOpen: true })}
    />
  );
  return (
    <ListPage
      ref={page}
      actions={<HistoryFilters {...{ view, change, searchField }} onGo={setGoal} />}
      mainAction={<BankButton />}
      toolbar={toolbar}
      panel={panel}
    >
      <Answered by={found}>
        {(rows) =>
          rows.keys.length ? (
            // biome-ignore lint/a11y/noStaticElementInteractions: the keys of the list inside
            <div className={classes.list} onKeyDown={onKeyDown} data-fills-page>
              <HistoryTable
                found={rows}
                list={list}
                order={view.order}
                descending={view.descending}
                chosen={view.chosen}
                change={change}
                marked={marked}
                onMark={setMarked}
              />
            </div>
          ) : (
            <NothingFound isFiltered={list !== wholeList} onShowAll={() => change(everything)} />
          )
        }
      </Answered>
      {printed && (
        <PrintModal
          {...printed}
          // Still selected, they would be printed by one Enter too many.
          onLeftOut={(ids) =>
            setMarked((before) => new Set([...before].filter((key) => !ids.some((id) => id === key))))
          }
          onClose={() => setPrinted(null)}
        />
      )}
      {cancelled && (
        <Slots point={memoireCancelling} props={{ rows: cancelled, onClose: () => setCancelled(null) }} />
      )}
      {mailed && (
        <Slots
          point={invoiceEmailDialog}
          props={{ ...mailed, onFinished: () => setMarked(new Set()), onClose: () => setMailed(null) }}
        />
      )}
      {paymentModal}
    </ListPage>
  );
}

/**
 * Built by the same `searchOf` as the current search, so the two strings can be compared. It is
 * evaluated when the module loads, before the page first renders.
 */
const wholeList = JSON.stringify(searchOf(everything));

/**
 * Tells an account without invoices from a filter without matches: the first is offered a new
 * invoice, the second a way back to the whole list.
 */
function NothingFound({ isFiltered, onShowAll }: { isFiltered: boolean; onShowAll(): void }) {
  const { t } = useTranslation();
  const navigate = useNavigate();
  const openDialog = useNewInvoiceDialog();
  if (!isFiltered) {
    // Uses the dialog for a new invoice if one is provided, and otherwise goes to the entry page.
    return (
      <Empty
        action={
          <Button onClick={() => (openDialog ? openDialog() : navigate(invoicePages.entry))}>
            {t('headers.invoiceStep1', 'Nouvelle facture')}
          </Button>
        }
      >
        {t('invoiceHistory.none', 'Les factures écrites dans ce compte seront réunies ici.')}
      </Empty>
    );
  }
  return (
    <Empty
      action={
        <Button variant="default" onClick={onShowAll}>
          {t('invoiceHistory.showAll', 'Montrer toutes les factures')}
        </Button>
      }
    >
      {t('invoiceHistory.noneFound', 'Aucune facture ne correspond.')}
    </Empty>
  );
}
