import { Badge, Group, Tabs, Text } from '@mantine/core';
import { useMemo, useState } from 'react';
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
import { CardComparison, type CardPlace } from './card-comparison.tsx';

/** One person as the practice has him, in whatever number of cards. */
interface Person {
  key: string;
  fullNames: string[];
  matricules: string[];
  birthDate: string | null;
  prescriptionsCount: number;
  consultationsCount: number;
  cards: CardPlace[];
}

const tabs: Record<string, { title: Words; none: Words; color?: string; persons(of: Compared): Person[] }> = {
  all: {
    title: text('practicePatients.tabs.all', 'Tous les patients'),
    none: text('practicePatients.none', 'Aucun patient.'),
    persons: ({ persons }) =>
      persons.map((person) => ({
        ...person,
        key: keyOf(person.occurrences),
        fullNames: [person.fullName],
        matricules: [person.matricule],
        cards: person.occurrences,
      })),
  },
  conflicts: {
    title: text('practicePatients.tabs.conflicts', 'Un matricule, plusieurs noms'),
    none: text('practicePatients.noConflicts', 'Chaque matricule a un seul nom.'),
    color: 'red',
    persons: ({ conflicts }) => conflicts.map(({ variants }) => personOf(variants)),
  },
  duplicates: {
    title: text('practicePatients.tabs.duplicates', 'Un nom, plusieurs fiches'),
    none: text('practicePatients.noDuplicates', 'Personne n’a deux fiches qui se contredisent.'),
    color: 'orange',
    persons: ({ duplicates }) => duplicates.map(({ variants }) => personOf(variants)),
  },
};

type Compared = AnswerOf<'compare-practice-patients'>;
type Variants = Compared['conflicts'][0]['variants'];

function personOf(variants: Variants): Person {
  const cards = variants.flatMap(({ occurrences }) => occurrences);
  const sum = (count: 'prescriptionsCount' | 'consultationsCount') =>
    cards.reduce((total, card) => total + card[count], 0);
  return {
    key: keyOf(cards),
    fullNames: [...new Set(variants.map(({ fullName }) => fullName))],
    matricules: [...new Set(variants.map(({ matricule }) => matricule))],
    birthDate: cards.find(({ birthDate }) => birthDate)?.birthDate ?? null,
    prescriptionsCount: sum('prescriptionsCount'),
    consultationsCount: sum('consultationsCount'),
    cards,
  };
}

const keyOf = ([first]: readonly CardPlace[]): string => `${first?.doctorCode} ${first?.patientId}`;

/** The patients of all doctors of a practice: everybody once, and those whose cards contradict each other. */
export function PracticePatientsPage() {
  const { t } = useTranslation();
  const [tab, setTab] = useState('all');
  const compared = useAnswer('compare-practice-patients', {});
  const { none, persons } = tabs[tab]!;
  const rows = useMemo(() => compared.data && persons(compared.data), [compared.data, tab]);
  return (
    <PageFrame>
      <NotAllAnswered failed={compared.data?.failed ?? []} />
      <Tabs value={tab} onChange={(value) => setTab(value ?? 'all')} mb="md">
        <Tabs.List>
          {Object.entries(tabs).map(([value, { title, color, persons: listed }]) => {
            const count = color && compared.data ? listed(compared.data).length : 0;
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
      <Persons key={tab} answer={{ ...compared, data: rows }} none={t(none.key, none.french)} />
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
  const compared = props.answer.data?.find(({ key }) => key === open);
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
        keyOf={({ key }) => key}
        onOpen={({ key }) => setOpen(key)}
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
      <CardComparison
        title={compared?.fullNames.join(' / ') ?? ''}
        cards={compared?.cards ?? null}
        onClose={() => setOpen(null)}
      />
    </>
  );
}
