/*
 * Lists the organisations that pay for a patient and lets the user find, add, edit and remove
 * them. The list belongs to the caller, and each action hands him a new array. Picking a search
 * result adds it directly, while a new or edited organisation goes through a dialog with its own
 * form and comes back when that is submitted. Nothing is written from here: marks on the entries
 * tell the later save what is new and what was edited.
 */
import { ActionIcon, Group, Input, Stack, Text, TextInput } from '@mantine/core';
import { useDisclosure } from '@mantine/hooks';
import { IconPencil, IconX } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { addressLines, joined } from '#shared/documents/people.ts';
import { type AnswerOf, useAnswer } from '../../data/operations.ts';
import { Form } from '../../ui/forms/form.tsx';
import { FormRow } from '../../ui/forms/form-row.tsx';
import { SearchSelect } from '../../ui/forms/search-select.tsx';
import { Dialog } from '../../ui/pages/dialog.tsx';
import { AddressFields } from './address-fields.tsx';

/**
 * An organisation as the form has it. `isForeign` marks one that this doctor doesn't hold yet, and `before` is what an
 * edited one was when the editing began.
 */
export type Payer = Omit<AnswerOf<'get-patient-payer-organizations'>[0], 'created_at' | 'updated_at'> & {
  before?: Payer;
};

/**
 * A new organisation has the id 0 until it is stored, so the uuid comes first; by id alone, two
 * new ones would count as the same.
 */
const keyOf = ({ uuid, id }: Payer) => uuid ?? id;

/** Employers and institutions that pay for a patient; the first one gets his invoices. */
export function PayersField({
  value,
  onChange,
}: {
  value: readonly Payer[];
  onChange(payers: Payer[]): void;
}) {
  const { t } = useTranslation();
  // A string is the name typed for a new organisation, a Payer is one to be edited. The dialog's
  // title and the form both tell them apart by this type.
  const [start, setStart] = useState<Payer | string>('');
  const [isOpen, { open, close }] = useDisclosure();
  // PayerForm copies the start into its state when it mounts, so the start is set together with
  // the opening.
  const openForm = (payer: Payer | string) => {
    setStart(payer);
    open();
  };

  // Compares keys and not objects, because an edited payer or a search result is a different
  // object for the same organisation.
  const isListed = (payer: Payer) => value.some((each) => keyOf(each) === keyOf(payer));
  // An edited payer keeps its place, and a new one goes to the end. The order matters because of
  // the invoices: changing A in [A, B] leaves A first.
  const put = (payer: Payer) =>
    onChange(
      isListed(payer)
        ? value.map((each) => (keyOf(each) === keyOf(payer) ? payer : each))
        : [...value, payer],
    );
  return (
    <Input.Wrapper labelElement="div" label={t('payerOrganizations.title', 'Organismes payeurs')}>
      <Stack gap="sm">
        {value.map((payer, index) => (
          <Group key={keyOf(payer)} gap="md" wrap="nowrap">
            <Text truncate flex={1}>
              {payer.name}{' '}
              <Text span c="dimmed">
                {addressOf(payer)}
              </Text>
            </Text>
            <ActionIcon
              aria-label={t('payerOrganizations.edit', 'Modifier {{name}}', { name: payer.name })}
              onClick={() => openForm(payer)}
            >
              <IconPencil size={16} />
            </ActionIcon>
            <ActionIcon
              aria-label={t('patientRelations.remove', 'Retirer {{name}}', { name: payer.name })}
              onClick={() => onChange(value.toSpliced(index, 1))}
            >
              <IconX size={16} />
            </ActionIcon>
          </Group>
        ))}
        <SearchSelect<Payer>
          aria-label={t('payerOrganizations.linkExisting', 'Ajouter un organisme')}
          placeholder={t('payerOrganizations.linkExisting', 'Ajouter un organisme')}
          keepsText
          value={null}
          onChange={(payer) => payer && !isListed(payer) && onChange([...value, payer])}
          useFound={(q) => useAnswer('search-payer-organizations', { q })}
          keyOf={keyOf}
          nameOf={({ name }) => name}
          show={(payer) => joined(' · ', payer.name, addressOf(payer))}
          onCreate={openForm}
        />
        <Dialog
          opened={isOpen}
          onClose={close}
          size="wide"
          title={
            typeof start === 'string' ? t('payerOrganizations.new', 'Nouvel organisme payeur') : start.name
          }
        >
          <PayerForm
            start={start}
            onClose={close}
            onSaved={(payer) => {
              close();
              put(payer);
            }}
          />
        </Dialog>
      </Stack>
    </Input.Wrapper>
  );
}

/**
 * Leaves out the first of the address lines; both places that use this show the name themselves.
 */
const addressOf = (payer: Payer): string => joined(', ', ...addressLines(payer).slice(1));

function PayerForm(props: { start: Payer | string; onClose(): void; onSaved(payer: Payer): void }) {
  const { t } = useTranslation();
  // Null means a new organisation, which starts with the typed name. The defaults below also fill
  // in what a known one lacks, so a missing country becomes Luxembourg, but an empty string is
  // kept.
  const known = typeof props.start === 'string' ? null : props.start;
  const [values, setValues] = useState({
    name: known?.name ?? (props.start as string),
    email: known?.email ?? '',
    phone: known?.phone ?? '',
    postalCode: known?.postal_code ?? '',
    city: known?.city ?? '',
    address: known?.address ?? '',
    houseNumber: known?.house_number ?? '',
    country: known?.country ?? 'Luxembourg',
  });
  const change = (changes: Partial<typeof values>) => setValues({ ...values, ...changes });
  const submit = () => {
    // The address fields use other names than the stored payer, so these two are renamed and their
    // old names kept out of the result.
    const { postalCode: postal_code, houseNumber: house_number, ...rest } = values;
    const card = { ...rest, postal_code, house_number };
    // The known payer is spread first, so its id and uuid survive and the typed values win. The
    // earliest state is kept over several edits: after A is changed to B and B to C, before is
    // still A. A new one gets a random uuid, which identifies it in the list.
    props.onSaved(
      known
        ? { ...known, ...card, before: known.before ?? known }
        : { id: 0, uuid: crypto.randomUUID(), isForeign: true, ...card },
    );
  };
  return (
    <Form
      submit={t('addOrUpdatePatient.apply', 'Reprendre dans la fiche')}
      onSubmit={submit}
      onCancel={props.onClose}
    >
      <FormRow spans={[6, 3, 3]}>
        <TextInput
          data-autofocus
          required
          label={t('payerOrganizations.name', 'Nom')}
          value={values.name}
          onChange={(event) => change({ name: event.currentTarget.value })}
        />
        <TextInput
          type="email"
          label={t('addOrUpdatePatient.email', 'E-mail')}
          value={values.email}
          onChange={(event) => change({ email: event.currentTarget.value })}
        />
        <TextInput
          label={t('addOrUpdatePatient.phone', 'Téléphone')}
          value={values.phone}
          onChange={(event) => change({ phone: event.currentTarget.value })}
        />
      </FormRow>
      <AddressFields value={values} onChange={change} />
    </Form>
  );
}
