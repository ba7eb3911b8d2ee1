/*
 * Offers the choices that only an import from Praxis has: whose invoices come, and where the
 * permanent texts of the cards go. The answers all live in `own` of the request, under names made
 * by the shared functions for a physician or a column. The components keep no state: they read the
 * request, fall back to a default where nothing is chosen, and report changes upwards.
 */
import { Checkbox, Select, Stack, Table, Text, TextInput } from '@mantine/core';
import { useTranslation } from 'react-i18next';
import { labelChoice, typeChoice, withoutInvoicesOf } from '#shared/imports/praxis-choices.ts';
import { formatNumber } from '../../data/numbers.ts';
import { type AnswerOf, useAnswer } from '../../data/operations.ts';
import { Section } from '../../ui/pages/section.tsx';
import { Answered } from '../../ui/pages/states.tsx';
import type { ImportRequest, LoadedImport } from '../names.ts';

interface Props {
  loaded: LoadedImport;
  request: ImportRequest;
  /**
   * Takes the changed parts of the request. As `own` is one such part, it has to be passed whole:
   * each caller spreads the old one first, or the other choices in it would be lost.
   */
  onChange(changes: Partial<ImportRequest>): void;
}

/** Of which of the chosen physicians the invoices come too. */
export function InvoiceIssuers({ loaded, request, onChange }: Props) {
  const { t } = useTranslation();
  const { own, doctors } = request;
  // Looks at the first doctor of the request only. Without one, `includes` isn't called, the
  // filter keeps nobody and the component shows nothing.
  const issuers = loaded.owners.filter(({ id }) => doctors[0]?.ownerIds.includes(id));
  // With a single issuer there is nothing to pick from, and `withInvoices` alone decides.
  if (!request.withInvoices || issuers.length < 2) return null;
  // The request notes who is left out, so a physician without a note is ticked. With issuers a, b
  // and c and b being unticked, the group reports a and c, and the notes become false, true and
  // false. Writing false as well is needed to take back an earlier true.
  return (
    <Checkbox.Group
      label={t('praxisImport.invoicesOf', 'Factures de')}
      value={issuers.map(({ id }) => id).filter((id) => own[withoutInvoicesOf(id)] !== true)}
      onChange={(ids) =>
        onChange({
          own: {
            ...own,
            ...Object.fromEntries(issuers.map(({ id }) => [withoutInvoicesOf(id), !ids.includes(id)])),
          },
        })
      }
    >
      <Stack gap="sm" mt="xs">
        {issuers.map(({ id, name }) => (
          <Checkbox key={id} value={id} label={name} />
        ))}
      </Stack>
    </Checkbox.Group>
  );
}

/** Where the permanent texts of the cards go. */
export function CardTexts({ request, onChange }: Omit<Props, 'loaded'>) {
  const { t } = useTranslation();
  // Requires a doctor in the request, unlike `InvoiceIssuers`. The answer depends on that doctor.
  const texts = useAnswer('get-praxis-card-texts', { of: request.doctors[0]!.doctor });
  return (
    <Section wide title={t('praxisImport.cardTexts', 'Données permanentes des fiches')}>
      <Text c="dimmed">
        {t(
          'praxisImport.cardTextsHint',
          'Chaque texte va dans une rubrique de Vuzo, qui en prend le nom. Plusieurs textes peuvent aller dans la même.',
        )}
      </Text>
      <Answered by={texts}>
        {(found) => <CardTextsTable found={found} request={request} onChange={onChange} />}
      </Answered>
    </Section>
  );
}

function CardTextsTable({
  found: { fields, types },
  request: { own },
  onChange,
}: Omit<Props, 'loaded'> & { found: AnswerOf<'get-praxis-card-texts'> }) {
  const { t } = useTranslation();
  // Writes one choice and keeps the others, for names and targets alike.
  const choose = (name: string, value: string) => onChange({ own: { ...own, [name]: value } });
  // The select works with strings, hence the conversion of the ids. « 0 » stands for a text that
  // isn't imported.
  const targets = [
    ...types.map(({ id, name }) => ({ value: String(id), label: name })),
    { value: '0', label: t('praxisImport.notTaken', 'Ne pas importer') },
  ];
  // A choice in `own` goes before the value of the answer. The fallback applies only where nothing
  // is stored, so a name that was emptied stays empty and shows the label as placeholder instead
  // of springing back. In the select, the test on `type` stops null but lets « 0 » pass, which is
  // a filled string.
  return (
    <Table>
      <Table.Thead>
        <Table.Tr>
          <Table.Th>{t('praxisImport.textName', 'Nom')}</Table.Th>
          <Table.Th ta="end">{t('praxisImport.filledCards', 'Fiches')}</Table.Th>
          <Table.Th>{t('praxisImport.textTarget', 'Rubrique dans Vuzo')}</Table.Th>
        </Table.Tr>
      </Table.Thead>
      <Table.Tbody>
        {fields.map(({ column, label, typeId, cards }) => (
          <Table.Tr key={column}>
            <Table.Td>
              <TextInput
                aria-label={`${t('praxisImport.textName', 'Nom')} ${column}`}
                placeholder={label}
                value={String(own[labelChoice(column)] ?? label)}
                onChange={(event) => choose(labelChoice(column), event.currentTarget.value)}
              />
            </Table.Td>
            <Table.Td ta="end">{formatNumber(cards)}</Table.Td>
            <Table.Td>
              <Select
                allowDeselect={false}
                aria-label={`${t('praxisImport.textTarget', 'Rubrique dans Vuzo')} ${label}`}
                data={targets}
                value={String(own[typeChoice(column)] ?? typeId)}
                onChange={(type) => type && choose(typeChoice(column), type)}
              />
            </Table.Td>
          </Table.Tr>
        ))}
      </Table.Tbody>
    </Table>
  );
}
