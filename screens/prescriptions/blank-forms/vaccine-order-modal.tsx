/*
 * Collects a vaccine order in a single state object and turns it into a printable document. The
 * texts and the quantities are drawn by two local functions that write back into that object.
 * Submitting renders the order and hands it to onPreview; the modal doesn't close itself, so the
 * caller decides how long the entries live.
 */
import { Divider, Group, Stack, Text, TextInput } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { joined, type PrintedDoctor, recipientNameAndAddress } from '#shared/documents/people.ts';
import type { PrintedDocument } from '#shared/documents/print.ts';
import {
  normalizeOrderQuantity,
  type OrderText,
  renderVaccineOrder,
  type VaccineOrderForm,
  type VaccineProduct,
  vaccineDoseProducts,
  vaccineOrderOverflowFields,
  vaccineOrderTitle,
  vaccineVialProducts,
} from '#shared/documents/vaccine-order.ts';
import { Form } from '../../ui/forms/form.tsx';
import { Dialog } from '../../ui/pages/dialog.tsx';

interface Props {
  doctor: PrintedDoctor;
  onPreview(order: PrintedDocument): void;
  onClose(): void;
}

/** Fills the order for vaccines. Nothing of it is stored. */
export function VaccineOrderModal({ doctor, onPreview, onClose }: Props) {
  const { t } = useTranslation();
  // Name and address start from the doctor's and can be changed for this order only, as the doctor
  // is read at mount. The quantities start as empty objects keyed by product, so a product that
  // was never touched has no entry.
  const [order, setOrder] = useState<VaccineOrderForm>({
    ...recipientNameAndAddress(doctor),
    horaires: '',
    jourFermeture: '',
    doses: {},
    flacons: {},
  });
  // Worked out from the whole order at each render, so the message comes and goes while the user
  // types.
  const tooLong = vaccineOrderOverflowFields(order);
  // `name` selects both the text shown and the property that a change replaces. The focus starts
  // at the opening hours, the first field that isn't filled in already. `|| undefined` leaves the
  // attribute out elsewhere: React would write false as data-autofocus="false", and Mantine looks
  // for the attribute, not for its value.
  const field = (name: OrderText, label: string, placeholder?: string) => (
    <TextInput
      {...{ label, placeholder }}
      data-autofocus={name === 'horaires' || undefined}
      error={tooLong.includes(name) && t('recordForms.tooLong', 'Trop long pour la page')}
      value={order[name]}
      onChange={({ currentTarget }) => setOrder({ ...order, [name]: currentTarget.value })}
    />
  );
  // Draws one group of products; `unit` says which of the two quantity objects it reads and
  // writes. A change copies both levels, so a quantity for one product under 'doses' keeps the
  // other doses and all of 'flacons'. Each keystroke passes through normalizeOrderQuantity before
  // it is stored, so the field shows the normalised text. A missing entry is shown as '', which
  // keeps the input controlled from the start.
  const quantities = (unit: 'doses' | 'flacons', heading: string, products: readonly VaccineProduct[]) => (
    <Stack gap="xs">
      <Divider label={heading} labelPosition="left" />
      {products.map(({ key, name, detail }) => (
        <Group key={key} wrap="nowrap">
          <TextInput
            w="4rem"
            inputMode="numeric"
            aria-label={joined(' ', name, detail)}
            value={order[unit][key] ?? ''}
            onChange={({ currentTarget }) =>
              setOrder({
                ...order,
                [unit]: { ...order[unit], [key]: normalizeOrderQuantity(currentTarget.value) },
              })
            }
          />
          <Text flex={1}>
            <b>{name}</b> {detail}
          </Text>
        </Group>
      ))}
    </Stack>
  );
  return (
    <Dialog size="form" title={vaccineOrderTitle} onClose={onClose}>
      <Form
        submit={t('certificateScolareModal.preview', 'Aperçu')}
        onSubmit={() => onPreview(renderVaccineOrder(order))}
        onCancel={onClose}
      >
        {field('nomPrenom', t('commandeVaccinsModal.nomPrenom', 'Nom et prénom'))}
        {field('adresse', t('commandeVaccinsModal.adresse', 'Adresse'))}
        {field(
          'horaires',
          t('commandeVaccinsModal.horaires', 'Heures d’ouverture'),
          t('commandeVaccinsModal.horairesPlaceholder', 'De 8 h à 18 h'),
        )}
        {field(
          'jourFermeture',
          t('commandeVaccinsModal.jourFermeture', 'Jour de fermeture'),
          t('commandeVaccinsModal.jourFermeturePlaceholder', 'Jeudi après-midi'),
        )}
        {quantities('doses', t('commandeVaccinsModal.doses', 'Nombre de doses'), vaccineDoseProducts)}
        {quantities('flacons', t('commandeVaccinsModal.flacons', 'Nombre de flacons'), vaccineVialProducts)}
      </Form>
    </Dialog>
  );
}
