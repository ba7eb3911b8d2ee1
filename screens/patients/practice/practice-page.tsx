import { Badge, Group, Tabs, Text } from '@mantine/core';
import { useState } from 'react';
import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import { formatMatricule } from '#shared/patients/matricule.ts';
import { type AnswerOf, useAnswer } from '../../ui/data.ts';
import { DataTable } from '../../ui/data-table.tsx';
import { PageFrame } from '../../ui/page-frame.tsx';
import { useRowFilter } from '../../ui/row-filter.tsx';
import { Empty } from '../../ui/states.tsx';
import { text, type Text as Words } from '../../ui/text.ts';
import { NotAllAnswered, useDoctorName } from '../not-all-answered.tsx';
import { CardComparison } from './card-comparison.tsx';

type Compared = AnswerOf<'compare-practice-patients'>;
type Person = Compared['all'][0];
type Tab = Exclude<keyof Compared, 'failed'>;

const tabs: Record<Tab, { title: Words; none: Words; color?: string }> = {
  all: {
    title: text('practicePatients.tabs.all', 'Tous les patients'),
    none: text('practicePatients.none', 'Aucun patient.'),
  },
  conflicts: {
    title: text('practicePatients.tabs.conflicts', 'Un matricule, plusieurs noms'),
    none: text('practicePatients.noConflicts', 'Chaque matricule a un seul nom.'),
    color: 'red',
  },
  duplicates: {
    title: text('practicePatients.tabs.duplicates', 'Un nom, plusieurs fiches'),
    none: text('practicePatients.noDuplicates', 'Personne n’a deux fiches qui se contredisent.'),
    color: 'orange',
  },
};

const keyOf = ({ cards: [first] }: Person): string => `${first?.doctorCode} ${first?.patientId}`;

/** The patients of all doctors of a practice: everybody once, and those whose cards contradict each other. */
export function PracticePatientsPage() {
  const { t } = useTranslation();
  const [tab, setTab] = useState<Tab>('all');
  const compared = useAnswer('compare-practice-patients', {});
  const { none } = tabs[tab];
  return (
    <PageFrame>
      <NotAllAnswered failed={compared.data?.failed ?? []} />
      <Tabs value={tab} onChange={(value) => setTab(value as Tab)} mb="md">
        <Tabs.List>
          {Object.entries(tabs).map(([value, { title, color }]) => {
            const count = (color && compared.data?.[value as Tab].length) || 0;
            return (
              <Tabs.Tab
                key={value}
                value={value}
                rightSection={count > 0 && <Badge color={color}>{count}</Badge>}
              >
                {t(title.key, title.french)}
              </Tabs.Tab>
            );
          })}
        </Tabs.List>
      </Tabs>
      <Persons
        key={tab}
        answer={{ ...compared, data: compared.data?.[tab] }}
        none={t(none.key, none.french)}
      />
    </PageFrame>
  );
}

function Persons(props: { answer: Parameters<typeof DataTable<Person>>[0]['rows']; none: string }) {
  const { t } = useTranslation();
  const nameOf = useDoctorName();
  const [open, setOpen] = useState<string | null>(null);
  const doctorsOf = ({ cards }: Person) =>
    [...new Set(cards.map(({ doctorCode }) => nameOf(doctorCode)))].join(', ');
  const matriculesOf = ({ matricules }: Person) =>
    matricules.map((matricule) => formatMatricule(matricule) || '—').join(' / ');
  const [filter, shown] = useRowFilter(props.answer.data, (person) => [
    ...person.fullNames,
    ...person.matricules,
    matriculesOf(person),
    printedDay(person.birthDate),
    doctorsOf(person),
  ]);
  const compared = open === null ? undefined : props.answer.data?.find((person) => keyOf(person) === open);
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
      </Group>
      <DataTable<Person>
        label={t('pages.practicePatients', 'Patients du cabinet')}
        rows={{ ...props.answer, data: shown }}
        empty={<Empty>{props.none}</Empty>}
        keyOf={keyOf}
        onOpen={(person) => setOpen(keyOf(person))}
        columns={[
          { title: t('patientsPage.table.fullName', 'Nom'), value: ({ fullNames }) => fullNames.join(' / ') },
          { title: t('patientsPage.table.matricule', 'Matricule'), value: matriculesOf },
          {
            title: t('addOrUpdatePatient.birthDate', 'Date de naissance'),
            value: ({ birthDate }) => birthDate,
            show: ({ birthDate }) => printedDay(birthDate),
            width: '10rem',
            room: 'medium',
          },
          { title: t('practicePatients.columns.doctor', 'Médecins'), value: doctorsOf },
          {
            title: t('patientsPage.table.prescriptionsCount', 'Ordonnances'),
            value: ({ prescriptionsCount }) => prescriptionsCount,
            align: 'end',
            width: '8rem',
            room: 'medium',
          },
          {
            title: t('patientsPage.table.consultationsCount', 'Consultations'),
            value: ({ consultationsCount }) => consultationsCount,
            align: 'end',
            width: '8.5rem',
            room: 'medium',
          },
        ]}
      />
      {compared && (
        <CardComparison
          title={compared.fullNames.join(' / ')}
          cards={compared.cards}
          onClose={() => setOpen(null)}
        />
      )}
    </>
  );
}
