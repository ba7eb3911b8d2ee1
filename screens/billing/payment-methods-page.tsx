/*
 * Sets on which pages each way to pay is offered, and lets the practice add, rename and delete its
 * own. The table crosses methods with places, and a click on a box saves that one place of that
 * one method. `PaymentMethodsTable` first works out the name each method is shown by, from a bank
 * account or from the method itself. It then passes the names down, along with a check for
 * duplicates that the rename field and the form for a new method share.
 */
import { ActionIcon, Button, Checkbox, Group, Stack, Table, Text, TextInput } from '@mantine/core';
import { IconTrash } from '@tabler/icons-react';
import { type FormEvent, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Refusal } from '../data/bridge.ts';
import { notifyError } from '../data/notifications.ts';
import { type AnswerOf, useAction, useAnswer } from '../data/operations.ts';
import { text } from '../data/text.ts';
import { AutosaveInput } from '../ui/forms/autosave-input.tsx';
import { confirm } from '../ui/pages/confirm.tsx';
import { SettingsPage } from '../ui/pages/layouts.tsx';
import { Answered } from '../ui/pages/states.tsx';
import { useHasDirectPayment } from './entry/payment/has-direct-payment.ts';
import { isBuiltInPaymentMethod, usePaymentName } from './payment-names.ts';

type Method = AnswerOf<'get-payment-methods-interface-settings'>[0];

/** Where a method may be offered. */
const places = [
  { place: 'history_pid', title: text('interfacePage.pidHistory', 'Historique, factures PID') },
  {
    place: 'history_classic',
    title: text('interfacePage.classicHistory', 'Historique, factures classiques'),
  },
  { place: 'new_pid', title: text('interfacePage.pidNew', 'Nouvelle facture PID') },
  { place: 'new_classic', title: text('interfacePage.classicNew', 'Nouvelle facture classique') },
] as const;
/**
 * Taken from the list above, so a place added there becomes a column and a key that `save`
 * accepts. The type check then also demands that `Method` has a field of that name, because the
 * boxes read `method[place]`.
 */
type Place = (typeof places)[number]['place'];

/**
 * Without direct payment, the places whose name ends in `pid` are left out: `history_classic` and
 * `new_classic` remain. The table head and each row call this same hook, which keeps their cells
 * equal in number and order. A new place for PID invoices must end in `pid` too, or it would show
 * regardless.
 */
const usePlaces = () => {
  const hasDirectPayment = useHasDirectPayment();
  return places.filter(({ place }) => hasDirectPayment || !place.endsWith('pid'));
};

export function PaymentMethodsPage() {
  return (
    <SettingsPage>
      <PaymentMethodsTable />
    </SettingsPage>
  );
}

/** Where each way to pay is offered. */
function PaymentMethodsTable() {
  const { t } = useTranslation();
  const methods = useAnswer('get-payment-methods-interface-settings', {});
  // Only needed for names. `Answered` below waits for the methods alone, so the table can appear
  // before the accounts are there.
  const accounts = useAnswer('get-doctor-bank-accounts', {});

  const shown = usePlaces();
  const paymentName = usePaymentName();
  // A method with a `bank_id` goes by the short name of that account, whatever its own name or
  // label. The result is empty while the accounts aren't loaded, when none has that id, or when
  // its short name is missing or blank.
  const nameOf = ({ bank_id, name, label }: Method): string =>
    bank_id
      ? (accounts.data?.find(({ id }) => id === bank_id)?.short?.trim() ?? '')
      : paymentName(name ?? '', label);
  return (
    <Answered by={methods}>
      {(all) => {
        // An empty name drops the method from the table: an account whose short name is blank gets
        // no row, and gets one as soon as it has a name. Names are worked out here once, so that
        // the rows and `isTaken` go by the same ones.
        const named = all.map((method) => ({ method, name: nameOf(method) })).filter(({ name }) => name);
        // Compares the names as shown, so a new method can't take the short name of a listed bank
        // account either. Case and outer spaces of `label` don't count: « CHÈQUE » with a space
        // after it equals « Chèque ». `but` is the method being renamed, left out by identity so
        // that it doesn't clash with itself.
        const isTaken = (label: string, but?: Method) =>
          named.some(
            ({ method, name }) => method !== but && name.toLowerCase() === label.trim().toLowerCase(),
          );
        return (
          <Stack>
            <Text c="dimmed">
              {t('interfacePage.paymentMethodsHint', 'Cochez les pages où chacun est proposé.')}
            </Text>
            <Table layout="fixed">
              <Table.Thead>
                <Table.Tr>
                  <Table.Th w="30%">{t('interfacePage.method', 'Moyen de paiement')}</Table.Th>
                  {shown.map(({ place, title }) => (
                    <Table.Th key={place}>{t(title.key, title.french)}</Table.Th>
                  ))}
                  <Table.Td w="3rem" />
                </Table.Tr>
              </Table.Thead>
              <Table.Tbody>
                {named.map(({ method, name }) => (
                  <MethodRow key={method.id} method={method} name={name} isTaken={isTaken} />
                ))}
              </Table.Tbody>
            </Table>
            <NewMethod isTaken={isTaken} />
          </Stack>
        );
      }}
    </Answered>
  );
}

/**
 * `name` is the one shown, which can differ from `method.name`. What the row allows still depends
 * on the latter.
 */
interface RowProps {
  method: Method;
  name: string;
  isTaken(label: string, but?: Method): boolean;
}

function MethodRow({ method, name, isTaken }: RowProps) {
  const { t } = useTranslation();
  const change = useAction('set-payment-methods-interface-settings');
  // The request can succeed without deleting: a method in use is reported as a `reason` in the
  // answer, not as an error. It is turned into a refusal here, since the handling of failed
  // requests wouldn't see it.
  const remove = useAction('delete-payment-method', {
    onSuccess: ({ reason }) => reason === 'IN_USE' && notifyError(new Refusal('payment_method_in_use')),
  });
  // A method tied to a bank account or built in shows its name as plain text and has no delete
  // button. Only the boxes can be changed for it.
  const isOwn = !method.bank_id && !isBuiltInPaymentMethod(method.name);
  // Sends the id and nothing but the change: ticking one box gives `{ id, new_pid: true }`, a
  // rename `{ id, label }`. Places go out as booleans but come back as numbers, which is why the
  // box compares with 1.
  const save = (changes: Partial<Record<Place, boolean>> & { label?: string }) =>
    change.mutate({ id: method.id, ...changes });
  const deleteIt = async () => {
    const question = {
      title: t('interfacePage.deletePaymentMethodTitle', 'Supprimer « {{name}} » ?', { name }),
      yes: t('interfacePage.deletePaymentMethod', 'Supprimer'),
    };
    // Nothing is sent until the question is answered, and nothing at all if the answer is no.
    if (await confirm(question)) remove.mutate({ id: method.id });
  };
  // The boxes follow `usePlaces`, as the titles do, so each stands under its own. The method named
  // `cns` has its boxes for classic invoices disabled, and they still show what is stored.
  return (
    <Table.Tr>
      <Table.Td>
        {isOwn ? (
          <AutosaveInput
            aria-label={t('interfacePage.method', 'Moyen de paiement')}
            maxLength={40}
            value={name}
            isNeeded
            errorOf={(label) =>
              isTaken(label, method) &&
              t('interfacePage.paymentMethodExists', 'Ce moyen de paiement existe déjà.')
            }
            onSave={(label) => save({ label })}
          />
        ) : (
          name
        )}
      </Table.Td>
      {usePlaces().map(({ place, title }) => (
        <Table.Td key={place}>
          <Checkbox
            aria-label={`${name} : ${t(title.key, title.french)}`}
            checked={method[place] === 1}
            disabled={method.name === 'cns' && place.endsWith('classic')}
            onChange={(event) => save({ [place]: event.currentTarget.checked })}
          />
        </Table.Td>
      ))}
      <Table.Td>
        {isOwn && (
          <ActionIcon
            color="red"
            aria-label={t('interfacePage.deletePaymentMethod', 'Supprimer')}
            onClick={deleteIt}
          >
            <IconTrash size={16} />
          </ActionIcon>
        )}
      </Table.Td>
    </Table.Tr>
  );
}

/**
 * Gets the same `isTaken` as the rows but passes no `but`, as a new method has no earlier name to
 * leave out.
 */
function NewMethod({ isTaken }: Pick<RowProps, 'isTaken'>) {
  const { t } = useTranslation();
  const [label, setLabel] = useState('');
  const add = useAction('add-payment-method', {
    done: t('interfacePage.paymentMethodAdded', 'Moyen de paiement ajouté.'),
    // Runs only after a success, so a name that couldn't be added stays in the field.
    onSuccess: () => setLabel(''),
  });
  const taken = isTaken(label);
  const submit = (event: FormEvent) => {
    // Without this the browser would submit the form itself and load the page anew.
    event.preventDefault();
    // Repeats the conditions that disable the button, so that the request doesn't depend on the
    // button's state. `isPending` keeps a second submit, made before the first is answered, from
    // adding the method twice.
    if (label.trim() && !taken && !add.isPending) add.mutate({ label });
  };
  return (
    <form onSubmit={submit}>
      <Group align="start" gap="sm">
        <TextInput
          aria-label={t('interfacePage.newMethod', 'Nouveau moyen de paiement')}
          placeholder={t('interfacePage.newMethod', 'Nouveau moyen de paiement')}
          maxLength={40}
          w="16rem"
          value={label}
          error={taken && t('interfacePage.paymentMethodExists', 'Ce moyen de paiement existe déjà.')}
          onChange={(event) => setLabel(event.currentTarget.value)}
        />
        <Button type="submit" variant="default" disabled={!label.trim() || taken} loading={add.isPending}>
          {t('interfacePage.add', 'Ajouter')}
        </Button>
      </Group>
    </form>
  );
}
