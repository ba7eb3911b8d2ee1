import { ActionIcon, Anchor, Button, Group, Menu, Tabs, Text } from '@mantine/core';
import { IconDots, IconPencil, IconTrash, IconUserPlus } from '@tabler/icons-react';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { addressLines, joined } from '#shared/documents/people.ts';
import { additionalInsuranceLabel } from '#shared/patients/insurance.ts';
import { decidePermission } from '#shared/permissions.ts';
import { useInstallation } from '../frame/context.ts';
import { type AnswerOf, useAnswer } from '../ui/data.ts';
import { DataTable } from '../ui/data-table.tsx';
import { PageFrame } from '../ui/page-frame.tsx';
import { useRowFilter } from '../ui/row-filter.tsx';
import { Empty } from '../ui/states.tsx';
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
    <PageFrame>
      <Tabs value={tab} onChange={setTab} mb="md">
        <Tabs.List>
          <Tabs.Tab value="active">{t('headers.patients', 'Patients')}</Tabs.Tab>
          <Tabs.Tab value="deleted">{t('deletedPatients.title', 'Fiches supprimées')}</Tabs.Tab>
        </Tabs.List>
      </Tabs>
      {tab === 'deleted' ? <DeletedPatientsPanel /> : <ActivePatients />}
    </PageFrame>
  );
}

type Row = AnswerOf<'get-patients'>[0];

function ActivePatients() {
  const { t } = useTranslation();
  const { user } = useInstallation();
  const patients = useAnswer('get-patients', {});
  const openPatient = useOpenPatient();
  const removePatient = useRemovePatient();
  const [form, openForm] = usePatientForm();
  const other = t('addOrUpdatePatient.additionalInsuranceOther', 'Autre');
  const insuranceOf = (row: Row) =>
    joined(' + ', row.insurance, additionalInsuranceLabel(row.additional_insurance, other));
  const addressOf = (row: Row) =>
    joined(', ', ...addressLines({ ...row, postal_code: row.postalCode }).slice(1));
  const [filter, shown] = useRowFilter(patients.data, (row) => [
    ...[row.fullName, numberOf(row), row.matricule, row.phone, row.additional_phone, row.email],
    ...[addressOf(row), row.country, insuranceOf(row), row.payerOrganizations],
  ]);
  return (
    <>
      <Group mb="sm">
        {filter}
        <Text c="dimmed">
          {shown &&
            t('patientsPage.totalPatients', {
              count: shown.length,
              defaultValue_one: '{{count}} patient',
              defaultValue_other: '{{count}} patients',
            })}
        </Text>
        <Button ms="auto" leftSection={<IconUserPlus size={16} />} onClick={() => openForm({})}>
          {t('patientsPage.add', 'Nouveau patient')}
        </Button>
      </Group>
      <DataTable<Row>
        label={t('headers.patients', 'Patients')}
        rows={{ ...patients, data: shown }}
        empty={<Empty>{t('patients.noneFound', 'Aucun patient trouvé')}</Empty>}
        keyOf={({ id }) => id}
        onOpen={({ id }) => openPatient(id)}
        columns={[
          { title: t('patientsPage.table.fullName', 'Nom'), value: (row) => row.fullName },
          { title: t('patientsPage.table.matricule', 'Matricule'), value: numberOf, width: '10rem' },
          { title: t('patientsPage.table.phone', 'Téléphone'), value: (row) => row.phone, width: '8.5rem' },
          { title: t('patientsPage.table.address', 'Adresse'), value: addressOf, room: 'some' },
          {
            title: t('addOrUpdatePatient.insurance', 'Caisse de maladie'),
            value: insuranceOf,
            width: '9rem',
            room: 'medium',
          },
          {
            title: t('addOrUpdatePatient.additionalPhone', 'Autre téléphone'),
            value: (row) => row.additional_phone,
            width: '8.5rem',
            room: 'wide',
          },
          {
            title: t('addOrUpdatePatient.email', 'E-mail'),
            value: (row) => row.email,
            show: (row) => row.email && <Anchor href={`mailto:${row.email}`}>{row.email}</Anchor>,
            room: 'wide',
          },
          {
            title: t('payerOrganizations.title', 'Organismes payeurs'),
            value: (row) => row.payerOrganizations,
            room: 'wide',
          },
          {
            title: t('patientsPage.table.prescriptionsCount', 'Ordonnances'),
            value: (row) => row.prescriptionsCount,
            align: 'end',
            width: '8rem',
            room: 'wide',
          },
          {
            title: t('patientsPage.table.consultationsCount', 'Consultations'),
            value: (row) => row.consultationsCount,
            align: 'end',
            width: '8.5rem',
            room: 'wide',
          },
          {
            title: '',
            value: () => null,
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
                  <Menu.Item
                    leftSection={<IconPencil size={16} />}
                    onClick={() => openForm({ patientId: row.id })}
                  >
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
        ]}
      />
      {form}
    </>
  );
}
