import { ActionIcon, Group, Tooltip } from '@mantine/core';
import { useDebouncedValue } from '@mantine/hooks';
import { IconUser, IconUserPlus } from '@tabler/icons-react';
import { use, useMemo, useRef, useState } from 'react';
import { useTranslation } from 'react-i18next';
import { agendaPatientName } from '#shared/agenda/patients.ts';
import { useAnswer, WindowDoctor } from '../../data/operations.ts';
import { useCurrentPatient } from '../../patients/current-patient.ts';
import {
  type FoundPatient,
  isWhomTyped,
  nearestFirst,
  usePatientSearch,
} from '../../patients/search/find.ts';
import { NotAllAnswered } from '../../patients/search/not-all-answered.tsx';
import { PatientLine } from '../../patients/search/patient-line.tsx';
import { useInstallation } from '../../shell/context.ts';
import { SearchSelect } from '../../ui/forms/search-select.tsx';
import { bookablePatients, type ChosenPatient, chosenCard } from './editor-values.ts';
import { CalendarNewPatientForm } from './new-patient-form.tsx';

interface Props {
  value: ChosenPatient | null;
  required: boolean;
  hasFocus: boolean;
  isChecked: boolean;
  /** Set if a new patient must also be known at Doctena, for an appointment of this person there. */
  doctenaPerson: number | null;
  isOnline: boolean;
  onChange(patient: ChosenPatient | null): void;
}

type Option = ChosenPatient & { line?: FoundPatient; hasCard?: boolean; hasApp?: boolean };

const iconColour = ({ hasApp, hasCard }: Option) => (hasApp ? '#2f9e44' : hasCard ? '#228be6' : '#868e96');

/** Finds a caller in the agenda, among the doctor's cards or at a colleague's, or enters him. */
export function SimplePatientSelector(props: Props) {
  const { value, required, hasFocus, isChecked, doctenaPerson, isOnline, onChange } = props;
  const { t } = useTranslation();
  // The text that the new-patient form starts from, while it is open.
  const [entering, setEntering] = useState<string | null>(null);
  const row = useRef<HTMLDivElement>(null);
  const add = t('calendar.addPatient', 'Nouveau patient');
  const proposed = useOpenRecord();
  const missing = t('calendar.editor.personPlaceholder', 'Choisissez un patient');
  return (
    <Group ref={row} gap="sm" align="start" wrap="nowrap">
      <SearchSelect<Option>
        flex={1}
        name="patient"
        required={required}
        data-autofocus={hasFocus || undefined}
        data-required-message={missing}
        error={isChecked && required && !value && missing}
        label={t('calendar.patientSelector.label', 'Patient')}
        placeholder={t('patients.searchBy', 'Nom, matricule ou téléphone')}
        value={value}
        onChange={onChange}
        searchesFrom={2}
        proposes={proposed.length > 0}
        keepsText
        useFound={(typed) => {
          const found = useOptions(typed);
          return typed ? found : { data: proposed, error: null };
        }}
        keyOf={(option) => `${option.source === 'colleague' ? option.doctor : option.source}:${option.id}`}
        nameOf={({ displayName }) => displayName}
        groupOf={(option) =>
          proposed.includes(option)
            ? t('calendar.patientSelector.open', 'Dossier ouvert')
            : isOnline
              ? option.hasApp
                ? t('calendar.patientSelector.withApp', 'Avec l’application patient')
                : t('calendar.patientSelector.withoutApp', 'Sans l’application patient')
              : undefined
        }
        show={(option) => (
          <Group gap="sm" wrap="nowrap">
            <IconUser size={16} color={iconColour(option)} />
            <div style={{ flex: 1, minWidth: 0 }}>{option.line && <PatientLine {...option.line} />}</div>
          </Group>
        )}
        onCreate={setEntering}
      />
      <Tooltip label={add}>
        <ActionIcon
          variant="default"
          mt="1.45rem"
          // The keyboard gets there through the last entry of the list.
          tabIndex={-1}
          aria-label={add}
          // The field keeps the focus, and with it what was typed.
          onMouseDown={(event) => event.preventDefault()}
          onClick={() => {
            const text = row.current?.querySelector('input')?.value ?? '';
            setEntering(text === value?.displayName ? '' : text);
          }}
        >
          <IconUserPlus size={16} />
        </ActionIcon>
      </Tooltip>
      {entering !== null && (
        <CalendarNewPatientForm
          typed={entering}
          doctenaPerson={doctenaPerson}
          onClose={() => setEntering(null)}
          onCreated={(patient) => {
            setEntering(null);
            onChange(patient);
          }}
        />
      )}
    </Group>
  );
}

/** The patient whose record is open, if he is this doctor's. */
function useOpenRecord(): Option[] {
  const isOwn = useInstallation().doctor === use(WindowDoctor);
  const { patient: card } = useCurrentPatient();
  return useMemo(
    () =>
      isOwn && card
        ? [{ ...chosenCard(card), hasCard: true, line: { key: '', patientId: card.id, card } }]
        : [],
    [isOwn, card],
  );
}

/** The agenda's hits, then the colleagues' patients who aren't among them. */
function useOptions(typed: string) {
  const [query] = useDebouncedValue(typed.trim(), 100);
  const { data: hits, error } = useAnswer(
    'search-agenda-patients',
    { query, limit: 20 },
    { enabled: query !== '' },
  );
  const practice = usePatientSearch(query);
  // Enter takes the first option. While nobody here has the whole name, a colleague may know who is meant.
  const others = practice.isCurrent ? practice.found : undefined;
  const isMet = /\d/.test(query) ? !!hits?.length : hits?.some((hit) => isWhomTyped(hit, query));
  const isAwaited = !isMet && !others && !practice.error;
  // In a list from an earlier text, Enter might take somebody else than whom it marks.
  const [awaited] = useDebouncedValue(isAwaited && query, 300);
  const data = useMemo(() => {
    if (!hits || isAwaited) return undefined;
    const own = bookablePatients(hits).map(({ id, source, displayName, ...hit }): Option => {
      const card = {
        ...hit,
        maiden_name: hit.maidenName,
        birth_date: hit.birthDate,
        matricule: hit.matricule ?? '',
      };
      const hasApp = source === 'patients' || (source === 'patients_local' && hit.hasPublicKey);
      return {
        id,
        displayName,
        source,
        hasApp,
        // Who has the app already isn't invited.
        email: hasApp ? null : hit.email,
        hasCard: source === 'patients_local' || hit.externalPatientId !== null,
        line: { key: '', patientId: id, card: { ...card, no_matricule: hit.matricule ? 0 : 1 } },
      };
    });
    const known = new Set(hits.map(({ matricule }) => matricule));
    const foreign = (others ?? []).flatMap((line): Option[] => {
      const { card, patientId, from } = line;
      if (patientId !== null || !from || known.has(String(card.matricule))) return [];
      const displayName =
        agendaPatientName(card.surname ?? '', card.name ?? '', card.maiden_name ?? '') ?? '?';
      const { email } = card;
      return [{ source: 'colleague', doctor: from.doctor, id: from.patientId, displayName, email, line }];
    });
    own.sort((one, other) => Number(other.hasApp) - Number(one.hasApp));
    const nearest = (options: Option[]) => nearestFirst(options, query, ({ line }) => line!.card);
    // A colleague's patient comes first only if nobody here has the whole name.
    const here = nearest(own);
    const named = here.findLastIndex(({ line }) => isWhomTyped(line!.card, query)) + 1;
    return [...here.slice(0, named), ...nearest([...here.slice(named), ...foreign])];
  }, [hits, others, isAwaited, query]);
  if (query !== typed.trim()) return { data: undefined, error: null };
  const isLate = isAwaited && awaited === query;
  return { data, error, isLate, notice: <NotAllAnswered failed={practice.failed} /> };
}
