import { Checkbox, Table, Text, TextInput } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { type AnswerOf, useAnswer, useRequest } from '../../data/operations.ts';
import { useAutosave } from '../../ui/autosave.ts';
import { SettingsPage } from '../../ui/layouts.tsx';
import { Section } from '../../ui/section.tsx';
import { Answered, Failed } from '../../ui/states.tsx';

/** The names of the fixed-data types and consultation data types, which title the blocks of the record. */
export function BlockNamesSettingsPage() {
  const { t } = useTranslation();
  const request = useRequest();
  const fixedDataTypes = useAnswer('get-fixed-data-types', {});
  const consultationTypes = useAnswer('get-consultation-data-types', {});
  const saveFixedDataTypes = (types: AnswerOf<'get-fixed-data-types'>) =>
    request('update-fixed-data-types', {
      data: types.map((type) => ({ ...type, is_active: asFlag(type.is_active) })),
    });
  const saveConsultationTypes = (types: AnswerOf<'get-consultation-data-types'>) =>
    request('update-consultation-data-types', {
      data: types.map((type) => ({
        ...type,
        is_active: asFlag(type.is_active),
        is_main: asFlag(type.is_main),
        is_health_parameters: asFlag(type.is_health_parameters),
      })),
    });
  return (
    <SettingsPage>
      <Section wide title={t('interfacePage.fixedData', 'Données fixes')}>
        <Answered
          by={fixedDataTypes}
          empty={
            <Text c="dimmed">
              {t('patientLayoutBuilder.state.noFixedData', 'Aucun bloc de données fixes.')}
            </Text>
          }
        >
          {(types) => <NamesTable types={types} save={saveFixedDataTypes} />}
        </Answered>
      </Section>
      <Section wide title={t('interfacePage.consultation', 'Consultation')}>
        <Answered
          by={consultationTypes}
          empty={
            <Text c="dimmed">
              {t('patientLayoutBuilder.state.noConsultationData', 'Aucune rubrique de consultation.')}
            </Text>
          }
        >
          {(types) => (
            <NamesTable
              types={types}
              holdsMeasures={(type) => Boolean(type.is_health_parameters)}
              save={saveConsultationTypes}
            />
          )}
        </Answered>
      </Section>
    </SettingsPage>
  );
}

const asFlag = (stored: number | null) => (stored === null ? null : stored !== 0);

function NamesTable<Type extends { id: number; name: string }>({
  types,
  holdsMeasures,
  save,
}: {
  types: Type[];
  holdsMeasures?(type: Type): boolean;
  save(renamed: Type[]): Promise<unknown>;
}) {
  const { t } = useTranslation();
  const [typed, setTyped] = useState<Record<number, string>>({});
  const autosave = useAutosave(save);
  const nameLabel = t('interfacePage.name', 'Nom');
  const measuresLabel = t('interfacePage.healthParameter', 'Paramètres de santé');

  // Only renamed types are sent, so that a name changed at another workstation stays. A blank name isn't stored.
  function rename(id: number, name: string) {
    const names = { ...typed, [id]: name };
    setTyped(names);
    const renamed = types.map((type) => ({ ...type, name: names[type.id]?.trim() ?? '' }));
    autosave.schedule(renamed.filter((type) => type.name !== ''));
  }

  return (
    <>
      {autosave.failure && <Failed {...autosave.failure} />}
      <Table withRowBorders={false} layout="fixed">
        <Table.Thead>
          <Table.Tr>
            <Table.Th w="3rem">ID</Table.Th>
            <Table.Th>{nameLabel}</Table.Th>
            <Table.Th w="11rem">{holdsMeasures && measuresLabel}</Table.Th>
          </Table.Tr>
        </Table.Thead>
        <Table.Tbody>
          {types.map((type) => (
            <Table.Tr key={type.id}>
              <Table.Td c="dimmed">{type.id}</Table.Td>
              <Table.Td>
                <TextInput
                  aria-label={`${nameLabel} ${type.id}`}
                  value={typed[type.id] ?? type.name}
                  placeholder={type.name}
                  onChange={(event) => rename(type.id, event.currentTarget.value)}
                />
              </Table.Td>
              <Table.Td>
                {holdsMeasures && (
                  <Checkbox aria-label={measuresLabel} checked={holdsMeasures(type)} disabled readOnly />
                )}
              </Table.Td>
            </Table.Tr>
          ))}
        </Table.Tbody>
      </Table>
    </>
  );
}
