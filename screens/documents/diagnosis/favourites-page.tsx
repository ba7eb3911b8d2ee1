/*
 * Lets a doctor keep a short list of favourite diagnosis codes, with a search that adds codes and
 * a table that removes them. The outer component reads the saved list, and the inner one draws and
 * changes it. Each change sends the whole new list rather than a difference, and a successful save
 * then has the list read again. The rows come from that answer, with no local copy; the only local
 * state here is the kind of code being searched.
 */
import { ActionIcon, Badge, Table, Text } from '@mantine/core';
import { IconTrash } from '@tabler/icons-react';
import { useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { notifyWarning } from '../../data/notifications.ts';
import { useAction, useAnswer } from '../../data/operations.ts';
import { SearchSelect } from '../../ui/forms/search-select.tsx';
import { SegmentedControl } from '../../ui/forms/segmented-control.tsx';
import { SettingsPage } from '../../ui/pages/layouts.tsx';
import { Section } from '../../ui/pages/section.tsx';
import { Answered } from '../../ui/pages/states.tsx';
import { type Diagnosis, keyOf, useDiagnosisCodes } from './codes.ts';

/** The doctor's short list of diagnosis codes for work-incapacity certificates. */
export function WorkLeaveCertificateSettingsPage() {
  // The refetch of this same query is handed down as reload, so a save refreshes the very answer
  // that the table is drawn from.
  const favourites = useAnswer('get-certificate-travail-codes-favorites', {});
  return (
    <SettingsPage>
      <Answered by={favourites}>{(list) => <Favourites list={list} reload={favourites.refetch} />}</Answered>
    </SettingsPage>
  );
}

function Favourites({ list, reload }: { list: Diagnosis[]; reload(): Promise<unknown> }) {
  const { t } = useTranslation();
  const { search, labelOf, isLoading, isSample, isIcd10Unavailable } = useDiagnosisCodes();
  // Pending until the list is read again, so that the next change starts from it.
  const save = useAction('set-certificate-travail-codes-favorites', { onSuccess: () => reload() });
  // Picks the list that is searched, the field's labels and its notices. It is also the key of the
  // SearchSelect, so a switch mounts a new field and drops the text typed for the other kind.
  const [mode, setMode] = useState<Diagnosis['codeType']>('icd10');
  // Serves the switch and the badge of each row. The order of the keys is the order of the
  // segments.
  const typeNames = {
    icd10: t('patientLayoutBuilder.workLeaveCertificate.modeIcd10', 'CIM-10'),
    diagnosisCode: t('patientLayoutBuilder.workLeaveCertificate.modeDiagnosis', 'Code diagnostic'),
  };
  const searchLabels = {
    icd10: t('patientLayoutBuilder.workLeaveCertificate.searchPlaceholderIcd10', 'Chercher un code CIM-10…'),
    diagnosisCode: t(
      'patientLayoutBuilder.workLeaveCertificate.searchPlaceholderDiagnosis',
      'Chercher un code diagnostic…',
    ),
  };
  // Shared by all rows. The button's aria-label adds the code, so that a screen reader can tell
  // one row's button from another's.
  const removeLabel = t('patientLayoutBuilder.workLeaveCertificate.removeFavorite', 'Retirer des favoris');

  // A hook that SearchSelect receives as a prop. Undefined data stands for a list that is still
  // loading, an empty array for a search without matches. A failed ICD-10 list is shown by the
  // field's own error, hence the null here.
  function useFound(typed: string) {
    return {
      data: useMemo(() => (isLoading ? undefined : search(mode, typed)), [typed, mode, isLoading]),
      error: null,
    };
  }
  // Null, which stands for no choice, changes nothing. A code whose key is already in the list
  // isn't sent again; the doctor gets a warning instead.
  function add(diagnosis: Diagnosis | null) {
    if (!diagnosis) return;
    // During a save, the list on the screen is out of date, so the one being saved is the base.
    // With A shown and A, B being saved, adding C sends A, B, C; starting from the shown list
    // would lose B.
    const latest = save.isPending ? save.variables.value : list;
    if (!latest.some((each) => keyOf(each) === keyOf(diagnosis)))
      return save.mutate({ value: [...latest, diagnosis] });
    notifyWarning(
      t('patientLayoutBuilder.workLeaveCertificate.alreadyAdded', 'Ce code est déjà dans vos favoris'),
    );
  }

  // Removal starts from the shown list and compares by identity, which works because each row is
  // an element of that list. Its buttons are disabled during a save, when the shown list may lack
  // a code just added. An ICD-10 row prefers the label of the current code list and falls back on
  // the one stored with the favourite.
  return (
    <Section
      wide
      title={t('patientLayoutBuilder.workLeaveCertificate.favoritesTitle', 'Favoris — codes diagnostic')}
    >
      <Text c="dimmed">
        {t(
          'patientLayoutBuilder.workLeaveCertificate.description',
          'Ajoutez les codes que vous utilisez le plus, pour les trouver vite dans un certificat d’incapacité de travail.',
        )}
      </Text>
      <SegmentedControl
        w="fit-content"
        value={mode}
        onChange={(chosen) => setMode(chosen as typeof mode)}
        data={Object.entries(typeNames).map(([value, label]) => ({ value, label }))}
      />
      <SearchSelect<Diagnosis>
        key={mode}
        aria-label={searchLabels[mode]}
        placeholder={searchLabels[mode]}
        description={
          isSample[mode] && t('consultationIcd10.sample', 'Liste d’exemple. Tout autre code peut être saisi.')
        }
        error={
          mode === 'icd10' &&
          isIcd10Unavailable &&
          t('workLeaveFavourites.unavailable', 'La liste CIM-10 n’a pas pu être lue.')
        }
        value={null}
        onChange={add}
        {...{ useFound, keyOf }}
        nameOf={({ code }) => code}
        show={({ code, label }) => (
          <Text truncate>
            <b>{code}</b> {label}
          </Text>
        )}
      />
      {list.length === 0 ? (
        <Text c="dimmed">
          {t(
            'patientLayoutBuilder.workLeaveCertificate.noFavorites',
            'Pas encore de favoris. Cherchez un code ci-dessus pour l’ajouter.',
          )}
        </Text>
      ) : (
        <Table>
          <Table.Thead>
            <Table.Tr>
              <Table.Th>{t('patientLayoutBuilder.workLeaveCertificate.tableCode', 'Code')}</Table.Th>
              <Table.Th>{t('patientLayoutBuilder.workLeaveCertificate.tableType', 'Type')}</Table.Th>
              <Table.Th>{t('patientLayoutBuilder.workLeaveCertificate.tableLabel', 'Libellé')}</Table.Th>
              <Table.Td />
            </Table.Tr>
          </Table.Thead>
          <Table.Tbody>
            {list.map((favourite) => (
              <Table.Tr key={keyOf(favourite)}>
                <Table.Td fw={600}>{favourite.code}</Table.Td>
                <Table.Td>
                  <Badge color={favourite.codeType === 'icd10' ? 'blue' : 'green'}>
                    {typeNames[favourite.codeType]}
                  </Badge>
                </Table.Td>
                <Table.Td>
                  {(favourite.codeType === 'icd10' && labelOf(favourite)) || favourite.label}
                </Table.Td>
                <Table.Td ta="end">
                  <ActionIcon
                    color="red"
                    title={removeLabel}
                    aria-label={`${removeLabel} (${favourite.code})`}
                    disabled={save.isPending}
                    onClick={() => save.mutate({ value: list.filter((each) => each !== favourite) })}
                  >
                    <IconTrash size={16} />
                  </ActionIcon>
                </Table.Td>
              </Table.Tr>
            ))}
          </Table.Tbody>
        </Table>
      )}
    </Section>
  );
}
