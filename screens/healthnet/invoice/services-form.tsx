/*
 * Lists the practice's own codes, and on request the nomenclature's acts, so that the user can
 * tick them, set count and price, and go on to the payment. The chosen services and the day belong
 * to the caller: each change goes up as a new object and comes back as props. Invoice lines and
 * their total are worked out again at each render from the list and the choice. Only the code
 * being edited is kept here. Users with access to the settings can also add, change and delete own
 * codes from the list.
 */
import { ActionIcon, Button, Checkbox, Group, Stack, Text } from '@mantine/core';
import { IconMinus, IconPencil, IconPlus, IconTrash } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { type CnsCodeLine, totalOf } from '#shared/billing/act-line.ts';
import { printedDay } from '#shared/dates.ts';
import { actAmountAtDate } from '#shared/healthnet/amounts.ts';
import type { HealthNetConfig } from '#shared/healthnet/config.ts';
import { lineOfService, type PrivateService } from '#shared/healthnet/invoice-lines.ts';
import type { OrdonnanceRecord } from '#shared/healthnet/records.ts';
import { cents, euros } from '#shared/money.ts';
import { DecimalField } from '../../billing/codes/decimal-field.tsx';
import { OwnCodeDialog } from '../../billing/codes/own-code-dialog.tsx';
import { shownAmount } from '../../billing/history/amounts.ts';
import { type AnswerOf, useAction, useAnswer } from '../../data/operations.ts';
import { usePermission } from '../../shell/context.ts';
import { DateField } from '../../ui/forms/date-field.tsx';
import { Form } from '../../ui/forms/form.tsx';
import { moveFocus } from '../../ui/lists/arrow-keys.ts';
import { confirm } from '../../ui/pages/confirm.tsx';
import { Answered, Empty } from '../../ui/pages/states.tsx';
import { useActPrices } from '../act-prices.ts';
import classes from './services-form.module.css';

/** By code. The price is the list's until another is typed. */
export type ChosenServices = Readonly<Record<string, { count: number; price?: string }>>;

/**
 * One entry of the stored codes, typed from the server's answer so that it follows changes there.
 */
type OwnCode = AnswerOf<'get-cns-codes'>[number];
/** `price` is empty if none is known for the day. */
type Service = Pick<PrivateService, 'code' | 'desc' | 'price'> & { own?: OwnCode };

interface Props {
  config: HealthNetConfig;
  courses: readonly OrdonnanceRecord[];
  /** Offers the acts of the nomenclature, too. */
  withActs: boolean;
  day: string;
  /** Missing if the day is given. */
  onDay?(day: string): void;
  /**
   * Keyed by code. An entry whose code isn't in the current list is ignored: it gives no line and
   * adds nothing to the total.
   */
  chosen: ChosenServices;
  onChoose(chosen: ChosenServices): void;
  onInvoice(lines: CnsCodeLine[]): void;
}

/** The practice's own services, to tick what the patient pays himself. */
export function ServicesForm(props: Props) {
  const { config, courses, withActs, day, onDay, chosen, onChoose, onInvoice } = props;
  const { t } = useTranslation();
  const ownCodes = useAnswer('get-cns-codes', {});
  const prices = useActPrices();
  const mayChange = usePermission('settings.access');
  // 'new' opens the dialog empty, a code opens it for changing that code, and null keeps it shut.
  const [edited, setEdited] = useState<OwnCode | 'new' | null>(null);
  const remove = useAction('delete-cns-code');
  // An own code's price is its coefficient. The original is kept in `own`, which is what gives a
  // row its edit and delete buttons.
  const own = (ownCodes.data ?? []).map((code) => ({ ...code, price: code.coefficient, own: code }));
  // An own code hides the act of the same code. Rows and choices are keyed by code, so listing
  // both would make them share one tick.
  const acts = config.acts.filter((code) => withActs && !own.some((each) => each.code === code));
  const services: Service[] = [
    ...own,
    ...acts.map((code) => {
      // The price of an act depends on the chosen day, so changing the day can change rows and
      // total, except where a price was typed. A missing price, or one of 0, becomes the empty
      // string and shows as a dash.
      const price = prices && actAmountAtDate(code, day, prices);
      return { code, desc: config.labels.acts[code] ?? code, price: price ? euros(price) : '' };
    }),
  ];
  // Follows the order of the list, not the order of ticking, and drops what isn't ticked.
  const lines = services.flatMap(({ code, desc, price }) => {
    const choice = chosen[code];
    // The choice is spread last, so that a typed price wins. With a list price of '45', { count: 2
    // } keeps '45' and { count: 2, price: '40' } bills at '40'. The day and the courses go along
    // because a line may settle a session, which the note under the list then announces.
    return choice ? lineOfService({ code, desc, price, ...choice }, day, courses) : [];
  });
  // Sets the choice for one code, or unticks it with `undefined`. The caller gets a new object and
  // the old one isn't changed: from { A, B }, choosing `undefined` for A hands up { B }.
  const choose = (code: string, choice: ChosenServices[string] | undefined) => {
    const { [code]: _, ...others } = chosen;
    onChoose(choice ? { ...others, [code]: choice } : others);
  };
  // Asks first, then deletes. The code is unticked only after the server has deleted it, so a
  // failed deletion leaves the choice as it was.
  const askToRemove = async ({ code, desc }: OwnCode) => {
    const title = t('healthNet.invoice.removeService', 'Retirer « {{name}} » de vos actes ?', {
      name: desc,
    });
    if (!(await confirm({ title, yes: t('commonButtons.delete', 'Supprimer') }))) return;
    remove.mutate({ code }, { onSuccess: () => choose(code, undefined) });
  };
  // False without the permission, which React renders as nothing. It serves both the empty list
  // and the end of a filled one.
  const add = mayChange && (
    <Button variant="subtle" leftSection={<IconPlus size={16} />} onClick={() => setEdited('new')}>
      {t('healthNet.invoice.newService', 'Nouvel acte')}
    </Button>
  );
  // Waits for the own codes before showing anything, so the list isn't taken for empty while they
  // load. Going on to the payment needs at least one line, and a price above 0 on each: one ticked
  // service without a price holds back the whole invoice.
  return (
    <Answered by={ownCodes}>
      {() => (
        <>
          {services.length === 0 ? (
            <Empty action={add}>
              {t('healthNet.invoice.noServices', 'Le cabinet n’a pas encore d’acte à lui.')}
            </Empty>
          ) : (
            <Form
              submit={t('invoiceStep1.toPayment', 'Passer au paiement')}
              isComplete={lines.length > 0 && lines.every(({ tarif }) => cents(tarif) > 0)}
              // The dialog asks, also at the payment.
              guard={false}
              beside={
                <Text fz="lg" fw={600} me="sm">
                  {shownAmount(totalOf(lines))} €
                </Text>
              }
              onSubmit={() => onInvoice(lines)}
            >
              {onDay && (
                <DateField
                  label={t('healthNet.sessions.date', 'Date')}
                  w="9rem"
                  means="last"
                  value={day}
                  onChange={(typed) => typed && onDay(typed)}
                />
              )}
              <Stack
                gap={0}
                className={classes.list}
                onKeyDown={(event) =>
                  // In a price, the arrows move the caret.
                  event.target instanceof HTMLInputElement &&
                  event.target.type === 'checkbox' &&
                  moveFocus(event, 'input[type=checkbox]')
                }
              >
                {services.map((service, index) => (
                  <ServiceRow
                    key={service.code}
                    service={service}
                    isFirst={index === 0}
                    choice={chosen[service.code]}
                    onChoose={(choice) => choose(service.code, choice)}
                    onEdit={mayChange ? setEdited : undefined}
                    onRemove={askToRemove}
                  />
                ))}
              </Stack>
              {lines.some(({ sources }) => sources) && (
                <Text>
                  {t(
                    'healthNet.invoice.settlesSession',
                    'La séance du {{date}} sera payée par le patient seul, et non facturée à la CNS.',
                    { date: printedDay(day) },
                  )}
                </Text>
              )}
              <div>{add}</div>
            </Form>
          )}
          {edited && (
            <OwnCodeDialog
              isPrivate
              edited={edited === 'new' ? undefined : edited}
              onSaved={(code) => {
                // Found only if the saved code was already ticked.
                const before = chosen[code];
                // A new code is ticked at once with a count of 1. A ticked one keeps its count but
                // loses its typed price, so the price just saved applies: { count: 3, price: '40'
                // } becomes { count: 3 }. One changed while unticked stays unticked.
                if (edited === 'new' || before) choose(code, { count: before?.count ?? 1 });
              }}
              onClose={() => setEdited(null)}
            />
          )}
        </>
      )}
    </Answered>
  );
}

interface RowProps {
  service: Service;
  isFirst: boolean;
  /**
   * Undefined while the service isn't ticked.
   */
  choice: ChosenServices[string] | undefined;
  onChoose(choice: ChosenServices[string] | undefined): void;
  /**
   * Missing if the user may not change the codes. The delete button then goes as well, though
   * `onRemove` is still passed.
   */
  onEdit?(code: OwnCode): void;
  onRemove(code: OwnCode): void;
}

/**
 * One service as a tick box with its price. Ticking starts with a count of 1 and the list's price,
 * and turns the price into a field; unticking forgets both count and typed price. The row keeps no
 * state and reports each change through `onChoose`.
 */
function ServiceRow({ service, isFirst, choice, onChoose, onEdit, onRemove }: RowProps) {
  const { t } = useTranslation();
  const { code, desc, price, own } = service;
  // An emptied price field holds '', which `??` keeps. The list's price therefore doesn't jump
  // back in while the user clears the field to type another.
  const typed = choice?.price ?? price;
  // Builds the minus or plus button. It relies on a choice being there, so it may be called for a
  // ticked row only. The count can't fall below 1: at 1, minus would give 0 and is disabled, and
  // removing the service is left to the tick box.
  const step = (label: string, by: 1 | -1) => (
    <ActionIcon
      variant="default"
      aria-label={`${label}, ${code}`}
      disabled={choice!.count + by < 1}
      onClick={() => onChoose({ ...choice!, count: choice!.count + by })}
    >
      {by > 0 ? <IconPlus size={14} /> : <IconMinus size={14} />}
    </ActionIcon>
  );
  // The first row takes the focus, so the keyboard can be used at once. `|| undefined` leaves the
  // data attributes out altogether where they don't apply, instead of writing "false", which a
  // selector on the bare attribute would still match.
  return (
    <div className={classes.row} data-chosen={!!choice || undefined}>
      <Checkbox
        autoFocus={isFirst}
        data-autofocus={isFirst || undefined}
        classNames={{ labelWrapper: classes.label }}
        label={
          <>
            <Text span fw={600} c={choice ? undefined : 'dimmed'}>
              {code}
            </Text>{' '}
            {desc}
          </>
        }
        checked={!!choice}
        onChange={(event) => onChoose(event.currentTarget.checked ? { count: 1 } : undefined)}
      />
      {choice && (
        <Group gap="sm" wrap="nowrap" justify="center">
          {step(t('healthNet.invoice.less', 'Un de moins'), -1)}
          <Text span miw="1rem" ta="center">
            {choice.count}
          </Text>
          {step(t('healthNet.invoice.more', 'Un de plus'), 1)}
        </Group>
      )}
      {choice ? (
        <DecimalField
          className={classes.price}
          aria-label={`${t('cnsCodesPage.table.coefficient', 'Prix €')}, ${code}`}
          value={typed}
          error={!cents(typed)}
          onChange={(next) => onChoose({ ...choice, price: next })}
        />
      ) : (
        <Text className={classes.price} ta="end">
          {cents(price) ? `${shownAmount(cents(price))} €` : '—'}
        </Text>
      )}
      {own && onEdit && (
        <Group gap="xs" wrap="nowrap">
          <ActionIcon
            aria-label={`${t('commonButtons.edit', 'Modifier')} ${code}`}
            onClick={() => onEdit(own)}
          >
            <IconPencil size={16} />
          </ActionIcon>
          <ActionIcon
            aria-label={`${t('commonButtons.delete', 'Supprimer')} ${code}`}
            onClick={() => onRemove(own)}
          >
            <IconTrash size={16} />
          </ActionIcon>
        </Group>
      )}
    </div>
  );
}
