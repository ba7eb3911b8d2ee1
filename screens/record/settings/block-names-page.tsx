/*
 * Lets the user rename the blocks of the record in two tables, one for fixed data and one for
 * consultation data. Both tables share one component and differ in the operation that stores the
 * names and in a column that marks health parameters. Typing updates the local state and schedules
 * an autosave of the full set of names, not just the one that changed. The names as first loaded
 * serve as the base of the edit and as the fallback for blank fields.
 */
import { Checkbox, Table, Text, TextInput } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { useAnswer } from '../../data/operations.ts';
import { useEdit } from '../../ui/edit/use-edit.ts';
import { useAutosave } from '../../ui/forms/autosave.ts';
import { SettingsPage } from '../../ui/pages/layouts.tsx';
import { Section } from '../../ui/pages/section.tsx';
import { Answered, Failed } from '../../ui/pages/states.tsx';

/** The names of the fixed-data types and consultation data types, which title the blocks of the record. */
export function BlockNamesSettingsPage() {
  const { t } = useTranslation();
  const fixedDataTypes = useAnswer('get-fixed-data-types', {});
  const consultationTypes = useAnswer('get-consultation-data-types', {});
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
          {(types) => <NamesTable types={types} operation="rename-fixed-data-types" />}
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
              operation="rename-consultation-data-types"
            />
          )}
        </Answered>
      </Section>
    </SettingsPage>
  );
}

function NamesTable<Type extends { id: number; name: string }>({
  types,
  holdsMeasures,
  operation,
}: {
  types: Type[];
  /**
   * When absent, the third column stays empty, as for fixed data.
   */
  holdsMeasures?(type: Type): boolean;
  operation: 'rename-fixed-data-types' | 'rename-consultation-data-types';
}) {
  const { t } = useTranslation();
  // Built once, on the first render, so later answers with other names don't shift the base that
  // the edit starts from.
  const [loaded] = useState(() => Object.fromEntries(types.map(({ id, name }) => [id, name])));
  // Holds just the names touched here, by id. Untouched rows show the name from the answer.
  const [typed, setTyped] = useState<Record<string, string>>({});
  const nameLabel = t('interfacePage.name', 'Nom');
  const measuresLabel = t('interfacePage.healthParameter', 'Paramètres de santé');
  const save = useEdit(operation, {
    loaded: { names: loaded },
    // The field is a path such as "names.12", whose second part is the id, so this gives "Nom 12",
    // the same label as the input has.
    describe: (field) => ({ name: `${nameLabel} ${field.split('.')[1]}` }),
    // Puts the names that were settled on back into the inputs, in place of what was typed.
    onChosen: ({ names }) => names && setTyped(names),
  });
  const autosave = useAutosave((names: Record<string, string>) => save({ names }));

  /** A blank name isn't stored. */
  function rename(id: number, name: string) {
    // Built before setTyped because the state variable keeps its old value until the next render,
    // and the autosave needs the new one.
    const changed: Record<string, string> = { ...typed, [id]: name };
    setTyped(changed);
    // A blank entry stays in the state, so the input can be empty and show its placeholder, but it
    // is left out of what is saved.
    const given = Object.entries(changed).filter(([, each]) => each.trim());
    // With loaded names {1: "A", 2: "B"} and typed names {1: "C", 2: " "}, this schedules {1: "C",
    // 2: "B"}. Blanking a name thus sends the one that was loaded.
    autosave.schedule({ ...loaded, ...Object.fromEntries(given) });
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
