import { ActionIcon, Anchor, Button, Group, Menu, Tabs, Text } from '@mantine/core';
import { useDebouncedValue } from '@mantine/hooks';
import { IconDots, IconPencil, IconTrash, IconUserPlus } from '@tabler/icons-react';
import { keepPreviousData } from '@tanstack/react-query';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { addressLines, joined } from '#shared/documents/people.ts';
import { additionalInsuranceLabel } from '#shared/patients/insurance.ts';
import { decidePermission } from '#shared/permissions.ts';
import { type AnswerOf, type InputOf, useAnswer } from '../data/operations.ts';
import { useInstallation } from '../shell/context.ts';
import { ListPage } from '../ui/layouts.tsx';
import { type Key, keysAround, LongTable, type Order, type TableColumn } from '../ui/long-table.tsx';
import { MainAction } from '../ui/main-action.tsx';
import { useFilterField } from '../ui/row-filter.tsx';
import { Answered, Empty } from '../ui/states.tsx';
import { useOpenPatient } from './current-patient.ts';
import { DeletedPatientsPanel } from './deleted-patients.tsx';
import { usePatientForm } from './patient-form.tsx';
import { numberOf } from './patient-line.tsx';
import { useRemovePatient } from './remove-patient.tsx';

/** Every card of the doctor, and those that were removed. */
export function PatientsSettingsPage() {
  const { t } = useTranslation();
  const [tab, setTab] = useState<string | null>('active');
  return (
    <ListPage
      toolbar={
        <Tabs value={tab} onChange={setTab}>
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

type Row = AnswerOf<'get-patient-rows'>[0];

interface Column extends TableColumn<Row> {
  order?: InputOf<'find-patients'>['order'];
}

function ActivePatients() {
  const { t } = useTranslation();
  const { user } = useInstallation();
  const openPatient = useOpenPatient();
  const removePatient = useRemovePatient();
  const [form, openForm] = usePatientForm();
  const [filter, words] = useFilterField();
  const [q] = useDebouncedValue(words, 120);
  const [order, setOrder] = useState<Order | null>(null);
  const [chosen, setChosen] = useState<Key | null>(null);
  const other = t('addOrUpdatePatient.additionalInsuranceOther', 'Autre');

  const columns: Column[] = [
    { order: 'name', title: t('patientsPage.table.fullName', 'Nom'), show: (row) => row.fullName },
    {
      order: 'matricule',
      title: t('patientsPage.table.matricule', 'Matricule'),
      show: numberOf,
      width: '10rem',
    },
    {
      order: 'phone',
      title: t('patientsPage.table.phone', 'Téléphone'),
      show: (row) => row.phone,
      width: '8.5rem',
    },
    {
      order: 'address',
      title: t('patientsPage.table.address', 'Adresse'),
      show: (row) => joined(', ', ...addressLines({ ...row, postal_code: row.postalCode }).slice(1)),
      room: 'some',
    },
    {
      order: 'insurance',
      title: t('addOrUpdatePatient.insurance', 'Caisse de maladie'),
      show: (row) => joined(' + ', row.insurance, additionalInsuranceLabel(row.additional_insurance, other)),
      width: '9rem',
      room: 'medium',
    },
    {
      order: 'additionalPhone',
      title: t('addOrUpdatePatient.additionalPhone', 'Autre téléphone'),
      show: (row) => row.additional_phone,
      width: '8.5rem',
      room: 'wide',
    },
    {
      order: 'email',
      title: t('addOrUpdatePatient.email', 'E-mail'),
      show: (row) => row.email && <Anchor href={`mailto:${row.email}`}>{row.email}</Anchor>,
      room: 'wide',
    },
    {
      order: 'payers',
      title: t('payerOrganizations.title', 'Organismes payeurs'),
      show: (row) => row.payerOrganizations,
      room: 'wide',
    },
    {
      order: 'prescriptions',
      title: t('patientsPage.table.prescriptionsCount', 'Ordonnances'),
      show: (row) => row.prescriptionsCount,
      align: 'end',
      room: 'wide',
      width: '8rem',
    },
    {
      order: 'consultations',
      title: t('patientsPage.table.consultationsCount', 'Consultations'),
      show: (row) => row.consultationsCount,
      align: 'end',
      room: 'wide',
      width: '8.5rem',
    },
    {
      title: '',
      width: '3rem',
      show: (row) => (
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
            <Menu.Item leftSection={<IconPencil size={16} />} onClick={() => openForm({ patientId: row.id })}>
              {t('patientsPage.modify', 'Modifier')}
            </Menu.Item>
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
      ),
    },
  ];
  const search = {
    q,
    order: order ? columns[order.column]?.order : undefined,
    descending: order?.descending,
  };
  const found = useAnswer('find-patients', search, { placeholderData: keepPreviousData });
  return (
    <>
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
        <MainAction>
          <Button leftSection={<IconUserPlus size={16} />} onClick={() => openForm({})}>
            {t('patientsPage.add', 'Nouveau patient')}
          </Button>
        </MainAction>
      </Group>
      <Answered by={found} empty={<Empty>{t('patients.noneFound', 'Aucun patient trouvé')}</Empty>}>
        {(ids) => (
          <LongTable<Row>
            label={t('headers.patients', 'Patients')}
            columns={columns}
            keys={ids}
            useRow={(index) => useRow(ids, index)}
            list={JSON.stringify(search)}
            {...{ order, chosen }}
            onOrder={setOrder}
            onChoose={setChosen}
            onOpen={(id) => openPatient(Number(id))}
          />
        )}
      </Answered>
      {form}
    </>
  );
}

function useRow(ids: readonly number[], index: number) {
  const { data, error } = useAnswer(
    'get-patient-rows',
    { ids: keysAround(ids, index) },
    { placeholderData: keepPreviousData },
  );
  return { data: data?.find(({ id }) => id === ids[index]), error };
}
