/*
 * Lists a practice's patients in three tabs, with a filter, sortable columns and a dialog
 * comparing one person's cards. `PracticePatientsPage` first requests a comparison, whose `id`
 * then goes with every page of rows that `Persons` asks for. Rows are known by their index in the
 * filtered and sorted list, and are loaded in pages of `ROWS`. `Persons` is keyed by the tab, so
 * changing tabs starts again with no filter, order or selection.
 */
import { Badge, Group, Tabs, Text } from '@mantine/core';
import { useDebouncedValue } from '@mantine/hooks';
import { keepPreviousData } from '@tanstack/react-query';
import { Fragment, use, useMemo, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { printedDay } from '#shared/dates.ts';
import { formatMatricule } from '#shared/patients/matricule.ts';
import { notifyError } from '../../data/notifications.ts';
import { type AnswerOf, fetchAnswer, type InputOf, useAnswer, WindowDoctor } from '../../data/operations.ts';
import { text, type Text as Words } from '../../data/text.ts';
import { useDoctorName } from '../../shell/context.ts';
import { type Key, LongTable, type Order, type TableColumn } from '../../ui/lists/long-table.tsx';
import { useFilterField } from '../../ui/lists/row-filter.tsx';
import { ListPage } from '../../ui/pages/layouts.tsx';
import { Answered, Empty } from '../../ui/pages/states.tsx';
import { NotAllAnswered } from '../search/not-all-answered.tsx';
import { PatientName } from '../search/patient-name.tsx';
import { CardComparison } from './card-comparison.tsx';

/**
 * The tabs and sort orders come from the operation's input type, so a value that the operation
 * doesn't accept fails to compile.
 */
type Search = InputOf<'get-compared-patients'>;
type Person = AnswerOf<'get-compared-patients'>['rows'][0];
type Tab = Search['tab'];

/** The page size. */
const ROWS = 100;

/**
 * `Record<Tab, …>` demands an entry for each tab, and the order here is the order on screen. The
 * texts are kept as key and French wording and translated while rendering, as `t` isn't available
 * at module level.
 */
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

/** The patients of all doctors of a practice: everybody once, and those whose cards contradict each other. */
export function PracticePatientsPage() {
  const { t } = useTranslation();
  const [tab, setTab] = useState<Tab>('all');
  const compared = useAnswer('compare-practice-patients', {});
  return (
    <ListPage
      toolbar={
        <Tabs value={tab} onChange={(value) => setTab(value as Tab)}>
          <Tabs.List>
            {Object.entries(tabs).map(([value, { title, color }]) => {
              // The first tab gets no badge, and neither does a tab whose count is 0 or not loaded
              // yet.
              const count = value === 'all' ? 0 : (compared.data?.[value as Exclude<Tab, 'all'>] ?? 0);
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
      }
    >
      <NotAllAnswered failed={compared.data?.failed ?? []} />

      <Answered by={compared}>{({ id }) => <Persons key={tab} id={id} tab={tab} />}</Answered>
    </ListPage>
  );
}

interface Column extends TableColumn<Person> {
  /**
   * The name the server sorts by. The table itself reports only a column index, which `list`
   * translates into this.
   */
  order: Search['order'];
}

function Persons({ id, tab }: Pick<Search, 'id' | 'tab'>) {
  const { t } = useTranslation();
  const nameOf = useDoctorName();
  const doctor = use(WindowDoctor);
  const [filter, words] = useFilterField();
  // The field follows each keystroke, while the list and its requests use `q`, which changes once
  // typing has paused for 120 ms.
  const [q] = useDebouncedValue(words, 120);
  const [order, setOrder] = useState<Order | null>(null);
  // Rows are identified by index, so the selection holds only for the same list.
  const [choice, setChoice] = useState<{ place: Key; q: string; order: Order | null } | null>(null);
  // Derived while rendering instead of being reset on each change. A row chosen under "mar" is
  // dropped when the filter becomes "mart" and is back if it returns to "mar". `order` is compared
  // by reference, so a new object ends the selection even if its content is equal.
  const chosen = choice?.q === q && choice.order === order ? choice.place : null;
  const [open, setOpen] = useState<Person | null>(null);

  const columns: Column[] = [
    {
      order: 'name',
      title: t('patientsPage.table.fullName', 'Nom'),
      // `fullNames` and `surnames` run in parallel: the surname at an index belongs to the full
      // name at that index.
      show: ({ fullNames, surnames }) =>
        fullNames.map((fullName, index) => (
          <Fragment key={fullName}>
            {index > 0 && ' / '}
            <PatientName surname={surnames[index] ?? null} fullName={fullName} />
          </Fragment>
        )),
    },
    {
      order: 'matricule',
      title: t('patientsPage.table.matricule', 'Matricule'),
      // A number that formats to nothing becomes a dash, so it stays visible among the others.
      show: ({ matricules }) => matricules.map((matricule) => formatMatricule(matricule) || '—').join(' / '),
    },
    {
      order: 'birthDate',
      title: t('addOrUpdatePatient.birthDate', 'Date de naissance'),
      show: ({ birthDate }) => printedDay(birthDate),
      width: '10rem',
      room: 'medium',
    },
    {
      order: 'phone',
      title: t('patientsPage.table.phone', 'Téléphone'),
      show: ({ phone }) => phone,
      width: '8.5rem',
      room: 'wide',
    },
    {
      order: 'doctors',
      title: t('practicePatients.columns.doctor', 'Médecins'),
      // The set names a doctor once even if the person has two cards there.
      show: ({ cards }) => [...new Set(cards.map(({ doctorCode }) => nameOf(doctorCode)))].join(', '),
    },
    {
      order: 'prescriptions',
      title: t('patientsPage.table.prescriptionsCount', 'Ordonnances'),
      show: ({ prescriptionsCount }) => prescriptionsCount,
      align: 'end',
      width: '8rem',
      room: 'medium',
    },
    {
      order: 'consultations',
      title: t('patientsPage.table.consultationsCount', 'Consultations'),
      show: ({ consultationsCount }) => consultationsCount,
      align: 'end',
      width: '8.5rem',
      room: 'medium',
    },
  ];
  // `order.column` is an index into `columns`, so 2 becomes 'birthDate'; moving a column changes
  // what an index means. This object, as JSON, also tells the table which list it's showing.
  const list = {
    tab,
    q,
    order: order ? columns[order.column]?.order : undefined,
    descending: order?.descending,
  };
  // Rounds a place down to the start of its page: 257 gives `from` 200, and the row is then at 57
  // in the answer. Places 200 to 299 thus ask with the same input. The page size isn't sent, so
  // `ROWS` has to match the number of rows in a full answer.
  const around = (place: number) => ({ id, ...list, from: place - (place % ROWS) });
  // Until a new answer arrives the previous one stays as a placeholder, so the total and the table
  // don't vanish at each change of filter or order.
  const useRows = (place: number) =>
    useAnswer('get-compared-patients', around(place), { placeholderData: keepPreviousData });
  // Calls a hook, so the table must call it while rendering a row and not from an event handler.
  const useRow = (place: number) => {
    const { data, error } = useRows(place);
    return { data: data?.rows[place % ROWS], error };
  };
  // The counterpart of `useRow` for event handlers: it asks for the same page without a hook,
  // which is why `doctor` is read from the context beforehand. If the row no longer exists, `open`
  // becomes null and no dialog appears.
  const openRow = (place: number) =>
    fetchAnswer('get-compared-patients', around(place), doctor).then(
      ({ rows }) => setOpen(rows[place % ROWS] ?? null),
      notifyError,
    );

  const first = useRows(0);
  const total = first.data?.total;
  // The table's keys are just the indexes, so a total of 3 gives 0, 1, 2. An unknown total stays
  // undefined, which is different from an empty list. The memo keeps the same array as long as the
  // total doesn't change.
  const places = useMemo(() => (total === undefined ? total : [...Array(total).keys()]), [total]);
  const { none } = tabs[tab];
  return (
    <>
      <Group mb="sm">
        {filter}
        <Text c="dimmed">
          {total !== undefined &&
            t('patientsPage.totalPatients', {
              count: total,
              defaultValue_one: '{{count}} patient',
              defaultValue_other: '{{count}} patients',
            })}
        </Text>
      </Group>
      <Answered
        by={{ ...first, data: places }}
        empty={
          <Empty>{q ? t('patients.noneFound', 'Aucun patient trouvé') : t(none.key, none.french)}</Empty>
        }
      >
        {(keys) => (
          <LongTable<Person>
            label={t('pages.practicePatients', 'Patients du cabinet')}
            {...{ columns, keys, useRow, order, chosen }}
            list={JSON.stringify(list)}
            onOrder={setOrder}
            onChoose={(place) => setChoice({ place, q, order })}
            onOpen={(place) => openRow(Number(place))}
          />
        )}
      </Answered>
      {open && (
        <CardComparison title={open.fullNames.join(' / ')} cards={open.cards} onClose={() => setOpen(null)} />
      )}
    </>
  );
}
