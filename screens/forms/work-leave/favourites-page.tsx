/*
 * Lets a doctor keep a list of favourite diagnosis codes. The list is read once at the top and
 * handed down with its refetch; a search field adds to it and a table shows and removes. Each
 * change sends the whole new list, after which it is read again, so what the table shows is what
 * was read back rather than a local copy. Codes come in two types, and a favourite is identified
 * by code and type together, since the two lists could use the same code.
 */
import { ActionIcon, Badge, Group, SegmentedControl, Table, Text } from '@mantine/core';
import { IconTrash } from '@tabler/icons-react';
import { useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { isDiagnosisListSample } from '#shared/documents/kinds/certTravail/diagnosis-codes.ts';
import { notifyWarning } from '../../data/notifications.ts';
import { useAction, useAnswer } from '../../data/operations.ts';
import { useIcd10Codes } from '../../record/consultation/icd10-codes.ts';
import { SettingsPage } from '../../ui/layouts.tsx';
import { SearchSelect } from '../../ui/search-select.tsx';
import { Section } from '../../ui/section.tsx';
import { Answered } from '../../ui/states.tsx';
import { type CodeType, type Favourite, findCodes, isSameCode } from './find-codes.ts';

/** The doctor's short list of diagnoses, which the work-incapacity certificate offers first. */
export function WorkLeaveFavouritesPage() {
  // The refetch of this answer goes down as reload, so a successful save in Favourites refreshes
  // the very list it was built from.
  const favourites = useAnswer('get-certificate-travail-codes-favorites', {});
  return (
    <SettingsPage>
      <Answered by={favourites}>{(list) => <Favourites list={list} reload={favourites.refetch} />}</Answered>
    </SettingsPage>
  );
}

function Favourites({ list, reload }: { list: Favourite[]; reload(): Promise<unknown> }) {
  const { t } = useTranslation();
  // Decides which code list the search field looks through. The table below ignores it and shows
  // favourites of both types.
  const [mode, setMode] = useState<CodeType>('icd10');
  // Read whatever the mode is, because the table also needs these labels for the ICD-10 favourites
  // while the other list is being searched.
  const icd10 = useIcd10Codes(true);
  // The list is written whole, so the next change must wait until this one has been read back.
  const save = useAction('set-certificate-travail-codes-favorites', { onSuccess: () => reload() });
  const typeNames = {
    icd10: t('workLeaveFavourites.icd10', 'CIM-10'),
    diagnosisCode: t('workLeaveFavourites.diagnosisCode', 'Code diagnostic'),
  };
  // This is a hook, since it calls useMemo, so it may only be called while a component renders. It
  // repeats the search when the type, the typed text or the loaded list changes. Until the ICD-10
  // options are there it finds nothing in that mode. Its error stays null because a list that
  // couldn't be read is told through the error of the field.
  const useFound = (typed: string) => ({
    data: useMemo(() => findCodes(mode, typed, icd10.options ?? []), [mode, typed, icd10.options]),
    error: null,
  });
  function add(chosen: Favourite | null) {
    if (!chosen) return;
    // While a save is under way, list still lacks its change, so the value being sent is the base.
    // With [A] on the screen and [A, B] on its way, adding C sends [A, B, C]; starting from list
    // would send [A, C] and lose B.
    const latest = save.isPending ? save.variables.value : list;
    if (latest.some((each) => isSameCode(each, chosen))) {
      notifyWarning(t('workLeaveFavourites.alreadyAdded', 'Ce code est déjà dans vos favoris.'));
    } else save.mutate({ value: [...latest, chosen] });
  }
  // An ICD-10 favourite takes its wording from the loaded list. The label saved with it stands in
  // while that list is missing, or when it no longer holds the code; the other type always shows
  // the saved label.
  const labelOf = ({ code, codeType, label }: Favourite) =>
    (codeType === 'icd10' && icd10.options?.find((option) => option.code === code)?.label) || label;
  const isSample = mode === 'icd10' ? icd10.isSample : isDiagnosisListSample;

  // The key on the search field makes a new one for each type, so nothing typed for one list is
  // carried into the other. Its value stays null because a pick goes straight to add. Removal
  // starts from list and not from a pending value, which is why its buttons are disabled during a
  // save; it can compare by identity because the rows are made from that same list.
  return (
    <Section title={t('workLeaveFavourites.title', 'Diagnostics favoris')} wide>
      <Text c="dimmed">
        {t(
          'workLeaveFavourites.description',
          'Ajoutez les codes que vous utilisez le plus, pour les retrouver vite dans un certificat d’incapacité de travail.',
        )}
      </Text>
      <Group align="start" wrap="nowrap">
        <SegmentedControl
          aria-label={t('workLeaveFavourites.type', 'Type')}
          value={mode}
          onChange={(value) => setMode(value as CodeType)}
          data={Object.entries(typeNames).map(([value, label]) => ({ value, label }))}
        />
        <SearchSelect<Favourite>
          key={mode}
          flex={1}
          aria-label={t('workLeaveFavourites.add', 'Ajouter un code')}
          placeholder={t('workLeaveFavourites.search', 'Chercher un code ou un libellé')}
          description={isSample && t('workLeaveFavourites.sample', 'Cette liste n’est qu’un extrait.')}
          inputWrapperOrder={['input', 'description', 'error']}
          error={
            mode === 'icd10' &&
            icd10.isUnavailable &&
            t('workLeaveFavourites.unavailable', 'La liste CIM-10 n’a pas pu être lue.')
          }
          value={null}
          onChange={add}
          useFound={useFound}
          keyOf={({ code }) => code}
          nameOf={({ code }) => code}
          show={({ code, label }) => (
            <Group gap="sm" wrap="nowrap">
              <Badge flex="none">{code}</Badge>
              <Text truncate>{label}</Text>
            </Group>
          )}
        />
      </Group>
      {list.length === 0 ? (
        <Text c="dimmed">
          {t('workLeaveFavourites.none', 'Aucun favori. Cherchez un code ci-dessus pour l’ajouter.')}
        </Text>
      ) : (
        <Table>
          <Table.Thead>
            <Table.Tr>
              <Table.Th w="6rem">{t('workLeaveFavourites.code', 'Code')}</Table.Th>
              <Table.Th w="10rem">{t('workLeaveFavourites.type', 'Type')}</Table.Th>
              <Table.Th>{t('workLeaveFavourites.label', 'Libellé')}</Table.Th>
              <Table.Td w="3rem" />
            </Table.Tr>
          </Table.Thead>
          <Table.Tbody>
            {list.map((favourite) => (
              <Table.Tr key={`${favourite.codeType}-${favourite.code}`}>
                <Table.Td>
                  <Badge>{favourite.code}</Badge>
                </Table.Td>
                <Table.Td>{typeNames[favourite.codeType]}</Table.Td>
                <Table.Td>{labelOf(favourite)}</Table.Td>
                <Table.Td>
                  <ActionIcon
                    color="red"
                    aria-label={t('workLeaveFavourites.remove', 'Retirer {{code}} des favoris', {
                      code: favourite.code,
                    })}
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
