import { Button, Menu, TextInput } from '@mantine/core';
import { IconChevronDown } from '@tabler/icons-react';
import { type KeyboardEvent, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { totalOf } from '#shared/billing/act-line.ts';
import type { InvoiceStepState } from '#shared/billing/invoices/invoice-steps.ts';
import {
  AAA_PAYER_ID,
  isAmountBeingTyped,
  type OtherPayer,
  type PaymentChoice,
  paymentChoices,
  typedAmount,
} from '#shared/billing/payments.ts';
import { euros } from '#shared/money.ts';
import { useAnswer } from '../../../data/operations.ts';
import { Slots } from '../../../shell/extensions.tsx';
import { moveFocus } from '../../../ui/lists/arrow-keys.ts';
import { isTypingInDialog, isTypingText } from '../../../ui/pages/awaited-page.ts';
import { Failed, Loading } from '../../../ui/pages/states.tsx';
import { shownAmount } from '../../history/amounts.ts';
import { usePaymentName } from '../../payment-names.ts';
import { BilledActs } from '../acts/billed-acts.tsx';
import { AccidentModal } from '../details/accident-modal.tsx';
import { type OnWritten, useClassicWrite } from './classic-write.ts';
import { earlierPaymentCheck } from './direct-payment-point.ts';
import { dropPaymentKeys, pressPaymentKeys } from './payment-keys.ts';
import classes from './payment-step.module.css';
import { WriteNotice } from './write-notice.tsx';

interface Props {
  state: InvoiceStepState;
  onWritten: OnWritten;
  /** The invoice wasn't written, or perhaps not. The step itself says more. */
  onFailed?(): void;
  /** Goes to a direct payment that was made already, to print its invoice. Missing where there are none. */
  onPaidDirectly?(state: InvoiceStepState, paymentKey?: string): void;
  /** Blocks leaving while the invoice is being written. */
  setLocked?(isLocked: boolean): void;
}

/** The second step of a classic invoice: who pays, and how. Choosing writes the invoice. */
export function PaymentStep(props: Props) {
  const { state, onPaidDirectly } = props;
  const [isAnotherVisit, setAnotherVisit] = useState(false);
  // They load while an earlier payment is looked for.
  usePaymentAnswers();
  // Back at the acts, the keys are theirs again.
  useEffect(() => dropPaymentKeys, []);
  const choices = <PaymentChoices {...props} isAnotherVisit={isAnotherVisit} />;
  return (
    <div className={classes.step} data-fills-page>
      <BilledActs acts={state.codesCNS ?? []} />
      {isAnotherVisit || !onPaidDirectly ? (
        choices
      ) : (
        <Slots
          point={earlierPaymentCheck}
          props={{
            state,
            go: onPaidDirectly,
            onAnotherVisit: () => setAnotherVisit(true),
            children: choices,
          }}
        />
      )}
    </div>
  );
}

const usePaymentAnswers = () => ({
  methods: useAnswer('get-payment-methods-interface-settings', {}),
  accounts: useAnswer('get-doctor-bank-accounts', {}),
  payers: useAnswer('get-other-payers', {}),
});

function PaymentChoices({
  state,
  onWritten,
  onFailed,
  setLocked,
  isAnotherVisit,
}: Props & { isAnotherVisit: boolean }) {
  const { t } = useTranslation();
  const nameOf = usePaymentName();
  const { methods, accounts, payers } = usePaymentAnswers();
  // Prefetch the printers for the next step.
  useAnswer('get-printers', {});
  const writing = useClassicWrite(state, { onWritten, onFailed, isAnotherVisit });
  const { write, isWriting, isUndecided } = writing;
  useEffect(() => setLocked?.(isWriting), [isWriting, setLocked]);

  const total = totalOf(state.codesCNS ?? []);
  /** The amount of a partial payment. */
  const [deposit, setDeposit] = useState<string | null>(null);
  const buttons = useRef<HTMLFieldSetElement>(null);
  const [isAccident, setAccident] = useState(false);
  const paidByPatient = deposit === null ? total : typedAmount(deposit);
  const isPossible = paidByPatient <= total && (paidByPatient > 0 || total === 0);

  const goToChoices = () => buttons.current?.querySelector<HTMLElement>('button:enabled')?.focus();
  const reads = [methods, accounts, payers];
  const isReady = reads.every(({ data }) => data);
  const hasFailed = !isReady && reads.some(({ error }) => error);
  useEffect(() => {
    // Whoever has read a failure or a question chooses anew.
    if (hasFailed || isUndecided) dropPaymentKeys();
    if (!isReady || isUndecided) return;
    // Whoever types in the search by now loses no letter, and doesn't pay by its Enter. Once it closes, he chooses here.
    const search = isTypingInDialog() && document.activeElement!.closest('[aria-modal=true]');
    if (search) {
      const onLeft = () => search.contains(document.activeElement) || isTypingText() || goToChoices();
      search.addEventListener('focusout', () => setTimeout(onLeft));
      return;
    }
    goToChoices();
    // A dialog that opens with the buttons focuses the first one only after this.
    const timer = setTimeout(() => setTimeout(() => pressPaymentKeys(buttons.current)));
    return () => clearTimeout(timer);
  }, [isReady, hasFailed, isUndecided]);

  if (!methods.data || !accounts.data || !payers.data) {
    const failed = reads.filter(({ error }) => error);
    if (!failed[0]?.error) return <Loading />;
    return <Failed error={failed[0].error} retry={() => failed.map(({ refetch }) => refetch())} />;
  }
  const choices = paymentChoices(methods.data, accounts.data, 'new_classic');
  const buttonOf = ({ method, bankAccountId, label }: PaymentChoice, index: number) => (
    <Button
      key={`${method} ${bankAccountId}`}
      variant="default"
      size="lg"
      data-autofocus={(index === 0 && !isUndecided) || undefined}
      disabled={!isPossible}
      data-disabled={isWriting || undefined}
      onClick={() => write({ payment: { paidByPatient, method, bankAccountId } })}
    >
      {nameOf(method, label)}
    </Button>
  );

  return (
    // biome-ignore lint/a11y/noStaticElementInteractions: the keys of the buttons inside
    <div className={classes.payment} onKeyDown={moveBetweenButtons}>
      <output className={classes.total} aria-label={t('invoiceStep1.total', 'Total')}>
        {shownAmount(total)} €
      </output>
      {deposit !== null && (
        <TextInput
          label={t('invoiceClassicStep2.deposit', 'Acompte reçu')}
          rightSection="€"
          className={classes.deposit}
          autoFocus
          value={deposit}
          error={paidByPatient > total && t('invoiceClassicStep2.depositTooMuch', 'C’est plus que le total.')}
          description={
            isPossible && paidByPatient < total
              ? t('invoiceClassicStep2.rest', 'Il restera {{amount}} € à payer.', {
                  amount: shownAmount(total - paidByPatient),
                })
              : undefined
          }
          onFocus={(event) => event.currentTarget.select()}
          onKeyDown={(event) => {
            if (event.key !== 'Enter') return;
            // Otherwise the newly focused button would get the same keystroke.
            event.preventDefault();
            goToChoices();
          }}
          onChange={({ currentTarget }) =>
            isAmountBeingTyped(currentTarget.value) && setDeposit(currentTarget.value)
          }
        />
      )}
      <fieldset
        ref={buttons}
        className={classes.choices}
        aria-label={t('invoiceClassicStep2.how', 'Moyen de paiement')}
        disabled={isUndecided}
      >
        {choices.filter(({ bankAccountId }) => bankAccountId === null).map(buttonOf)}
        {deposit === null && (
          <Button
            variant="default"
            size="lg"
            data-disabled={isWriting || undefined}
            onClick={() => write({})}
          >
            {t('invoiceClassicStep2.notPaid', 'Non payé')}
          </Button>
        )}
        {choices.filter(({ bankAccountId }) => bankAccountId !== null).map(buttonOf)}
      </fieldset>
      <div className={classes.others}>
        <Menu position="bottom">
          <Menu.Target>
            <Button
              variant="subtle"
              disabled={isWriting || isUndecided || deposit !== null}
              rightSection={<IconChevronDown size={14} />}
            >
              {t('invoiceClassicStep2.otherPayer', 'Un autre paie')}
            </Button>
          </Menu.Target>
          <Menu.Dropdown>
            {offeredPayers(payers.data).map(({ id, short_name }) => (
              <Menu.Item
                key={id}
                onClick={() => (id === AAA_PAYER_ID ? setAccident(true) : write({ payerId: id }))}
              >
                {short_name}
              </Menu.Item>
            ))}
          </Menu.Dropdown>
        </Menu>
        <Button
          variant="subtle"
          disabled={isWriting || isUndecided}
          onClick={() => setDeposit(deposit === null ? euros(total) : null)}
        >
          {deposit === null
            ? t('invoiceClassicStep2.menuAcompte', 'Un acompte')
            : t('invoiceClassicStep2.wholeAmount', 'La somme entière')}
        </Button>
      </div>
      <WriteNotice {...writing} />
      <AccidentModal
        opened={isAccident}
        onClose={() => setAccident(false)}
        onConfirm={(accident) => write({ payerId: AAA_PAYER_ID, accident })}
      />
    </div>
  );
}

/**
 * The accident insurance, "Social" and "R", then the practice's own payers. The other CNS payers are never chosen by
 * hand.
 */
function offeredPayers(payers: readonly OtherPayer[]): OtherPayer[] {
  const ofCns = [AAA_PAYER_ID, 1, 5].flatMap((id) => payers.filter((payer) => payer.id === id));
  return [...ofCns, ...payers.filter(({ is_cns }) => !is_cns)];
}

/** How long an Enter may follow a letter to belong to its word. */
const OF_WORD_MS = 1000;
let letterAt = -Infinity;

/**
 * The arrow keys move between the choices. A key still held from the previous step is ignored, and so is Enter behind an act
 * that somebody types here without looking.
 */
export function moveBetweenButtons(event: KeyboardEvent<HTMLElement>): void {
  const { key, timeStamp } = event;
  if (key === 'Enter' && (event.repeat || timeStamp < letterAt + OF_WORD_MS)) event.preventDefault();
  // The menu and the dialog that open from here handle their own keys.
  if (!(event.target instanceof HTMLButtonElement && event.currentTarget.contains(event.target))) return;
  if (/^[\p{L}\p{N}]$/u.test(key) && !(event.ctrlKey || event.altKey || event.metaKey)) letterAt = timeStamp;
  moveFocus(event);
}
