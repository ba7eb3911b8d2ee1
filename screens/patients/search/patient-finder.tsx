import { Box, Combobox, Group, Loader, TextInput, useCombobox } from '@mantine/core';
import { IconSearch, IconUserPlus } from '@tabler/icons-react';
import { type KeyboardEvent, use, useEffect, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { notifyError } from '../../data/notifications.ts';
import { useAnswer, useRequest, WindowDoctor } from '../../data/operations.ts';
import { errorText } from '../../data/refusals.ts';
import { useFirstFound } from '../../ui/lists/first-found.ts';
import { nameLost } from '../../ui/pages/awaited-page.ts';
import { Failed } from '../../ui/pages/states.tsx';
import { usePatientTabContextMenu } from '../open/tab-context-menu.tsx';
import {
  type FoundPatient,
  usePatientSearch,
  usePinnedAndRecentPatients,
  useResolvePatient,
} from './find.ts';
import { NotAllAnswered } from './not-all-answered.tsx';
import classes from './patient-finder.module.css';
import { PatientLine } from './patient-line.tsx';

interface Props {
  /** The initial search text. */
  initial?: string;
  /** `typed` is what was typed since the choice, for the patient. */
  onFound(patientId: number, options: { inNewTab?: boolean; typed: string }): void;
  /** Called when the user wants a new patient. `typed` is the search text. */
  onCreate(typed: string): void;
  onEscape?(): void;
}

/**
 * A search field over its results. While it is empty, it lists the pinned and recent patients. Enter may come before the
 * result: it chooses the first one for the text that stands there, and what is typed after it is for that patient.
 */
export function PatientFinder({ initial = '', onFound, onCreate, onEscape }: Props) {
  const { t } = useTranslation();
  const [text, setText] = useState(initial);
  const [searched, setSearched] = useState(initial);
  /** Set from a choice until the patient is opened. `typed` is what was typed since, and isn't searched for. */
  const choice = useRef<{ typed: string }>(null);
  const [isBringing, setBringing] = useState(false);
  const typed = searched.trim();
  const search = usePatientSearch(typed);
  const { pinned, recent, isComing, ...lists } = usePinnedAndRecentPatients();
  const resolve = useResolvePatient();
  const list = useCombobox({ opened: true });
  const first = useFirstFound(list);
  const { contextMenuFor, menu } = usePatientTabContextMenu();

  const searches = useAnswer('get-patient-searches', {});
  const failed = searches.isLoadingError ? [...lists.failed, searches] : lists.failed;
  const retry = () => {
    for (const { refetch } of failed) void refetch();
    list.focusTarget();
  };
  const request = useRequest();
  const doctor = use(WindowDoctor);
  // They used to be kept in the browser's profile, readable for everybody at this computer.
  useEffect(() => localStorage.removeItem(`patient-searches-${doctor}`), [doctor]);

  const groups = typed
    ? [{ label: undefined, patients: search.found ?? [] }]
    : [
        { label: t('patients.pinned', 'Épinglés'), patients: pinned },
        { label: t('patients.recent', 'Ouverts récemment'), patients: recent },
      ];
  const listed = groups.flatMap(({ patients }) => patients.map(({ key }) => key));

  const searchFor = (wanted: string) => {
    choice.current = null;
    first.drop();
    setText(wanted);
    setSearched(wanted);
  };
  /** Nobody is opened: the search goes on with all that stands in the field. */
  const takeBack = () => choice.current && searchFor(searched + choice.current.typed);
  /** Another choice or search has taken its place, or the field goes. */
  const giveUp = () => {
    nameLost(choice.current?.typed ?? '');
    choice.current = null;
    first.drop();
  };
  useEffect(() => giveUp, []);
  useEffect(() => {
    if (search.error) takeBack();
  }, [search.error]);
  useEffect(() => {
    // Whoever has left this field of a page before the result came means something else. A dialog keeps the focus.
    const field = list.targetRef.current;
    if (choice.current && !isBringing && field?.closest('main') && field !== document.activeElement) {
      giveUp();
      searchFor(searched);
    }
    first.settle(search.isCurrent, listed.length);
  }, [search.isCurrent, listed.join()]);

  const open = async (patient: FoundPatient, options?: { inNewTab: boolean }) => {
    const chosen = { typed: choice.current?.typed ?? '' };
    choice.current = chosen;
    setBringing(patient.from !== undefined);
    try {
      const patientId = await resolve(patient);
      if (choice.current !== chosen) return;
      searchFor(searched);
      onFound(patientId, { ...options, typed: chosen.typed });
      if (typed) void request('add-patient-search', { search: typed }).catch(console.error);
    } catch (error) {
      if (choice.current === chosen) takeBack();
      notifyError(error);
    } finally {
      setBringing(false);
    }
  };

  const onChange = (value: string) => {
    if (!choice.current || !value.startsWith(searched)) return searchFor(value);
    choice.current.typed = value.slice(searched.length);
    setText(value);
  };
  const onKeyDownCapture = (event: KeyboardEvent) => {
    if (/^(Arrow|Home|End|Page|Tab)/.test(event.key)) takeBack();
    if (event.key !== 'Enter' || (first.isSettled() && !choice.current)) return;
    event.preventDefault();
    event.stopPropagation();
    if (choice.current) {
      // This field has no lines.
      if (choice.current.typed) onChange(`${text} `);
    } else if (!search.error) {
      choice.current = { typed: '' };
      first.choose(takeBack);
    }
  };
  const onKeyDown = (event: KeyboardEvent) => {
    const isAnew = choice.current && (event.ctrlKey || event.metaKey) && event.key.toLowerCase() === 'k';
    if (event.key !== 'Escape' && !isAnew) return;
    giveUp();
    if (onEscape && !isAnew) onEscape();
    else searchFor('');
  };
  return (
    <Combobox store={list}>
      <Combobox.EventsTarget>
        <TextInput
          data-autofocus
          data-demo="patient-search"
          autoFocus
          aria-label={t('patients.find', 'Rechercher un patient')}
          placeholder={t('patients.searchBy', 'Nom, matricule ou téléphone')}
          autoComplete="off"
          classNames={{ input: classes.field }}
          leftSection={<IconSearch size={18} />}
          rightSection={isBringing && <Loader size="xs" />}
          value={text}
          onChange={(event) => onChange(event.currentTarget.value)}
          onKeyDownCapture={onKeyDownCapture}
          onKeyDown={onKeyDown}
        />
      </Combobox.EventsTarget>
      {!typed && failed[0]?.error && (
        <Box mt="sm">
          <Failed error={failed[0].error} retry={retry} />
        </Box>
      )}
      <Combobox.Options
        aria-label={t('pages.patientSearch', 'Patients')}
        className={classes.list}
        aria-busy={!search.isCurrent}
        hidden={!typed && isComing}
      >
        {groups.map(({ label, patients }) => (
          <Combobox.Group key={label ?? ''} label={patients.length > 0 && label}>
            {patients.map((patient) => (
              <Combobox.Option
                key={patient.key}
                data-demo="found-patient"
                value={patient.key}
                onClick={() => open(patient)}
                onContextMenu={contextMenuFor(() => open(patient, { inNewTab: true }))}
              >
                <PatientLine {...patient} />
              </Combobox.Option>
            ))}
          </Combobox.Group>
        ))}
        {!typed && searches.data && searches.data.length > 0 && (
          <Combobox.Group label={t('patients.searches', 'Recherches récentes')}>
            {searches.data.map((before) => (
              <Combobox.Option key={before} value={before} onClick={() => searchFor(before)}>
                {before}
              </Combobox.Option>
            ))}
          </Combobox.Group>
        )}
        {typed && search.found?.length === 0 && search.failed.length === 0 && (
          <Combobox.Empty>{t('patients.noneFound', 'Aucun patient trouvé')}</Combobox.Empty>
        )}
        {typed && search.error && <Combobox.Empty role="alert">{errorText(search.error)}</Combobox.Empty>}
        <NotAllAnswered failed={search.failed} />
        <Combobox.Option value="new" onClick={() => onCreate(typed)}>
          <Group gap="sm" c="var(--accent-text)">
            <IconUserPlus size={16} />
            {typed
              ? t('patients.newNamed', 'Nouveau patient « {{typed}} »', { typed })
              : t('patients.new', 'Nouveau patient')}
          </Group>
        </Combobox.Option>
      </Combobox.Options>
      {menu}
    </Combobox>
  );
}
