/*
 * Lists the doctor's patients in one tab and the deleted ones in another. The active list works in
 * two stages: a search made of words, column filters and order brings back ids only, and the table
 * then asks for the rows it shows, index by index. One patient form serves both adding and
 * editing; the row menu opens it with the id of its row, the add buttons without one.
 */
import { ActionIcon, Button, Group, Menu, Tabs, Text } from '@mantine/core';
import { useDebouncedValue } from '@mantine/hooks';
import {
  IconBrowserPlus,
  IconDots,
  IconFileExport,
  IconFolderOpen,
  IconPencil,
  IconTrash,
  IconUserPlus,
} from '@tabler/icons-react';
import { keepPreviousData } from '@tanstack/react-query';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { Link, useLocation } from 'react-router';
import { decidePermission } from '#shared/permissions.ts';
import { useAnswer } from '../data/operations.ts';
import { useInstallation } from '../shell/context.ts';
import { type Key, keysAround, LongTable, type Order } from '../ui/lists/long-table.tsx';
import { useFilterField } from '../ui/lists/row-filter.tsx';
import { ListPage } from '../ui/pages/layouts.tsx';
import { MainAction } from '../ui/pages/main-action.tsx';
import { Answered, Empty } from '../ui/pages/states.tsx';
import { useOpenPatient } from './current-patient.ts';
import { DeletedPatientsPanel } from './deleted-patients.tsx';
import { usePatientForm } from './form/patient-form.tsx';
import { useHeaderDisplay } from './open/patient-facts.tsx';
import { type PatientListRow, usePatientColumns } from './patient-columns.tsx';
import { useRemovePatient } from './remove-patient.tsx';

/** Every card of the doctor, and those that were removed. */
export function PatientsSettingsPage() {
  const { t } = useTranslation();
  // A link can choose the tab through its location state, as { tab: 'deleted' }. The state is read
  // at mount only; after that the tab belongs to the user, and a location without state falls back
  // to 'active'.
  const [tab, setTab] = useState<string | null>(useLocation().state?.tab ?? 'active');
  return (
    <ListPage
      toolbar={
        <Tabs value={tab} onChange={setTab} flex={1}>
          <Tabs.List>
            <Tabs.Tab value="active">{t('headers.patients', 'Patients')}</Tabs.Tab>
            <Tabs.Tab value="deleted">{t('deletedPatients.title', 'Fiches supprimées')}</Tabs.Tab>
          </Tabs.List>
        </Tabs>
      }
    >
      {tab === 'deleted' ? <DeletedPatientsPanel /> : <ActivePatients />}
    </ListPage>
  );
}

/**
 * Builds the search and holds what the table itself doesn't: the order and the chosen row. The
 * search also goes to the table as JSON in `list`, a string that changes exactly when a word, a
 * filter or the order does.
 */
function ActivePatients() {
  const { t } = useTranslation();
  const openPatient = useOpenPatient();
  const [form, openForm] = usePatientForm();
  const [filter, words] = useFilterField();
  // Words reach the search after 120 ms without a change, so typing a name doesn't send a request
  // for each letter.
  const [q] = useDebouncedValue(words, 120);
  // Null means that no heading was chosen, and the search then carries neither order nor
  // direction. An order points into `columns`, whereas the request needs the column's key: {
  // column: 1, descending: true } is sent as the key of columns[1] with descending true.
  const [order, setOrder] = useState<Order | null>(null);
  const [chosen, setChosen] = useState<Key | null>(null);
  const { columns, filters } = usePatientColumns();
  const search = {
    q,
    filters,
    order: order ? columns[order.column]?.key : undefined,
    descending: order?.descending,
  };
  // The ids of the previous search stay on screen while the next one loads. Without them the
  // table, and the filters in its headings, would disappear at each change.
  const found = useAnswer('find-patients', search, { placeholderData: keepPreviousData });
  // Tells a doctor without any patients from a search without a result. Placeholder data must not
  // count: when words that found nobody are cleared, q is already '' while the empty list still
  // belongs to the old search. When true, the data becomes null below and the invitation to add a
  // patient takes the table's place; otherwise even an empty list keeps the table.
  const isWithoutPatients =
    found.data?.length === 0 && !found.isPlaceholderData && !q.trim() && !filters.length;
  return (
    <>
      <MainAction>
        <Button leftSection={<IconUserPlus size={16} />} onClick={() => openForm({})}>
          {t('patientsPage.add', 'Nouveau patient')}
        </Button>
      </MainAction>
      <Group mb="sm">
        {filter}
        <Text c="dimmed">
          {found.data &&
            t('patientsPage.totalPatients', {
              count: found.data.length,
              defaultValue_one: '{{count}} patient',
              defaultValue_other: '{{count}} patients',
            })}
        </Text>
      </Group>
      {/* The table stays when a filter finds nobody, since its headings hold the filters. */}
      <Answered
        by={{ ...found, data: found.data && (isWithoutPatients ? null : { ids: found.data }) }}
        empty={
          <Empty
            action={
              <Button variant="default" onClick={() => openForm({})}>
                {t('patientsPage.add', 'Nouveau patient')}
              </Button>
            }
          >
            {t('patientsPage.none', 'Aucun patient pour l’instant')}
          </Empty>
        }
      >
        {({ ids }) => (
          <>
            <LongTable<PatientListRow>
              label={t('headers.patients', 'Patients')}
              columns={columns}
              actions={(row) => <RowMenu row={row} onEdit={() => openForm({ patientId: row.id })} />}
              keys={ids}
              useRow={(index) => useRow(ids, index)}
              list={JSON.stringify(search)}
              {...{ order, chosen }}
              onOrder={setOrder}
              onChoose={setChosen}
              onOpen={(id) => openPatient(Number(id))}
            />
            {!ids.length && <Empty>{t('patients.noneFound', 'Aucun patient trouvé')}</Empty>}
          </>
        )}
      </Answered>
      {form}
    </>
  );
}

/**
 * The entries depend on the setup and the person: a new tab is offered only where patient tabs are
 * shown, and export and deletion each need their own permission. The button is out of the Tab
 * order, so the keyboard doesn't stop at it in each row of a long list.
 */
function RowMenu({ row, onEdit }: { row: PatientListRow; onEdit(): void }) {
  const { t } = useTranslation();
  const { user } = useInstallation();
  const { showTabs } = useHeaderDisplay();
  const openPatient = useOpenPatient();
  const removePatient = useRemovePatient();
  return (
    <Menu position="bottom-end">
      <Menu.Target>
        <ActionIcon
          size="sm"
          tabIndex={-1}
          aria-label={t('patientsPage.actions', 'Actions pour {{name}}', { name: row.fullName })}
        >
          <IconDots size={16} />
        </ActionIcon>
      </Menu.Target>
      <Menu.Dropdown>
        <Menu.Item leftSection={<IconFolderOpen size={16} />} onClick={() => openPatient(row.id)}>
          {t('patientsPage.openDossier', 'Ouvrir le dossier')}
        </Menu.Item>
        {showTabs && (
          <Menu.Item
            leftSection={<IconBrowserPlus size={16} />}
            onClick={() => openPatient(row.id, { inNewTab: true })}
          >
            {t('patientTabs.openInNewTab', 'Ouvrir dans un nouvel onglet')}
          </Menu.Item>
        )}
        <Menu.Item leftSection={<IconPencil size={16} />} onClick={onEdit}>
          {t('patientsPage.modify', 'Modifier')}
        </Menu.Item>
        {decidePermission('patients.profile', user) && (
          <Menu.Item
            component={Link}
            to={`/misc/patient-dossier-export?patientId=${row.id}`}
            leftSection={<IconFileExport size={16} />}
          >
            {t('dossier.menu', 'Export dossier')}
          </Menu.Item>
        )}
        {decidePermission('patient.delete', user) && (
          <Menu.Item
            color="red"
            leftSection={<IconTrash size={16} />}
            onClick={() => removePatient({ id: row.id, name: row.fullName })}
          >
            {t('commonButtons.delete', 'Supprimer')}
          </Menu.Item>
        )}
      </Menu.Dropdown>
    </Menu>
  );
}

/**
 * Called by the table as a hook for a single index, so it must follow the rules of hooks there. It
 * asks for the batch of ids that keysAround picks for the index, not for one patient alone.
 */
function useRow(ids: readonly number[], index: number) {
  const { data, error } = useAnswer(
    'get-patient-rows',
    { ids: keysAround(ids, index) },
    { placeholderData: keepPreviousData },
  );
  // Looked up by id because positions in the answer say nothing about the index, and the
  // placeholder may still be the previous batch. With ids [7, 9, 12] and index 1 it looks for id
  // 9; until that row has arrived, data is undefined.
  return { data: data?.find(({ id }) => id === ids[index]), error };
}
