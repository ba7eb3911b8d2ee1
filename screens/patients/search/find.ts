import { keepPreviousData, type UseQueryResult } from '@tanstack/react-query';
import { use, useMemo } from 'react';
import { foldName, searchedName } from '#shared/patients/names.ts';
import { type AnswerOf, useAnswer, WindowDoctor } from '../../data/operations.ts';
import { useBringPatient } from '../practice/same-person.tsx';

type Text = string | null | undefined;

/** The fields that tell one person from another. */
export interface NamedCard {
  surname: Text;
  maiden_name: Text;
  name: Text;
  matricule: string | number;
  no_matricule?: number | null;
  birth_date: Text;
  phone?: Text;
  email?: Text;
  city?: Text;
}

/** A search result: a card of this doctor, or a colleague's that is newer or the only one. */
export interface FoundPatient {
  key: string;
  card: NamedCard;
  patientId: number | null;
  /** The colleague from whom the card must be copied. */
  from?: { doctor: string; doctorName: string; patientId: number };
}

/** Searches the whole practice by name, matricule or phone. The previous result stays until the new one arrives. */
export function usePatientSearch(typed: string) {
  const q = typed.trim();
  const { data, error, isPlaceholderData } = useAnswer(
    'search-practice-patients',
    { q },
    // The empty search finds nobody, which says nothing about the first letter.
    {
      enabled: q !== '',
      placeholderData: (before, query) => (isEmpty(query?.queryKey[1]) ? undefined : before),
    },
  );
  const found = useMemo(
    () =>
      data &&
      nearestFirst(data.persons, q, ({ shown }) => shown)
        .slice(0, MOST_SHOWN)
        .map(foundPatient),
    [data, q],
  );
  return {
    found: q === '' ? [] : found,
    /** False while the patients found are those of an earlier text. */
    isCurrent: q === '' || (data !== undefined && !isPlaceholderData),
    error,
    failed: q === '' ? [] : (data?.failed ?? []),
  };
}

const isEmpty = (input: unknown): boolean => (input as { q?: string } | undefined)?.q === '';

/** Typing another letter is quicker than reading a longer list. */
const MOST_SHOWN = 30;

type Person = AnswerOf<'search-practice-patients'>['persons'][0];

/**
 * Who has each of several typed words in full comes first, also by her maiden name: "renard michel" is Michel rather than
 * Michelle. Then comes whose name begins with what was typed. Otherwise the order stays.
 */
export function nearestFirst<Found>(
  found: readonly Found[],
  typed: string,
  namesOf: (one: Found) => Names,
): Found[] {
  const rank = (names: Names) => 3 * fullNameRank(names, typed) + nameRank(names, typed);
  const ranks = new Map(found.map((one) => [one, rank(namesOf(one))]));
  return found.toSorted((one, other) => ranks.get(one)! - ranks.get(other)!);
}

type Names = Pick<NamedCard, 'surname' | 'name'> & { maiden_name?: Text };

/**
 * 0 if several words were typed and are the whole name, 1 if it has them all and others too, 2 if they are the maiden name
 * and a first name, and 3 otherwise. One or two last letters only begin a word of a longer name: "silva da" is Silva David
 * rather than Da Silva Ana.
 */
function fullNameRank({ surname, maiden_name, name }: Names, typed: string): 0 | 1 | 2 | 3 {
  const wanted = foldName(searchedName(typed)).split(' ');
  const words = foldName(`${surname ?? ''} ${name ?? ''}`).split(' ');
  const isNamed = wanted.every((word) => words.includes(word));
  if (wanted.length < 2) return 3;
  if (isNamed && words.length === wanted.length) return 0;
  if (wanted.at(-1)!.length < 3) return 3;
  if (isNamed) return 1;
  const [maiden, firstNames] = [maiden_name, name].map((part) => foldName(part).split(' '));
  const others = wanted.filter((word) => !maiden!.includes(word));
  // "martin thomas" isn't Sophie Thomas, née Martin.
  const hasFirstName = others.length > 0 && others.every((word) => firstNames!.includes(word));
  return hasFirstName && maiden!.every((word) => wanted.includes(word)) ? 2 : 3;
}

/**
 * Whether nobody else can be meant better. A first name of one or two letters is only begun, as in "hein m". From three on
 * it may be all of it: "vollthal michel" isn't Michelle if a colleague knows Michel.
 */
export function isWhomTyped(names: Names, typed: string): boolean {
  const wanted = foldName(searchedName(typed)).split(' ');
  const isBegun = wanted.length < 2 || wanted.at(-1)!.length < 3;
  return (isBegun ? nameRank(names, typed) : fullNameRank(names, typed)) < 2;
}

/** 0 if what was typed stands for the surname and first name, 1 for the other way round, and 2 for any other match. */
function nameRank({ surname, name }: Names, typed: string): 0 | 1 | 2 {
  const wanted = foldName(searchedName(typed)).split(' ');
  if (isShortFor(wanted, `${surname ?? ''} ${name ?? ''}`)) return 0;
  return isShortFor(wanted, `${name ?? ''} ${surname ?? ''}`) ? 1 : 2;
}

/** Whether each typed word begins a word of the name, in their order, and the first one its first: "hein m". */
function isShortFor(wanted: readonly string[], fullName: string): boolean {
  const words = foldName(fullName).split(' ');
  if (!words[0]!.startsWith(wanted[0]!)) return false;
  let at = 0;
  return wanted.every((typed) => {
    while (at < words.length && !words[at]!.startsWith(typed)) at++;
    return at++ < words.length;
  });
}

function foundPatient(person: Person): FoundPatient {
  const { key, shown: card, localPatientId: patientId } = person;
  if (patientId !== null && !person.needsSync) return { key, card, patientId };
  const from = {
    doctor: person.bestDoctorCode,
    doctorName: person.bestDoctorName,
    patientId: person.bestRecord.id,
  };
  return { key, card, patientId, from };
}

/** The pinned patients, and those opened recently on this computer. */
export function usePinnedAndRecentPatients(): {
  pinned: FoundPatient[];
  recent: FoundPatient[];
  isComing: boolean;
  /** The questions without an answer: the lists may then lack somebody. */
  failed: FailedQuery[];
} {
  const doctor = use(WindowDoctor);
  const pins = useAnswer('get-pinned-patients', {});
  const visits = useAnswer('get-recent-patients', {});
  const pinnedIds = (pins.data ?? []).map((patient) => patient.patient_id);
  const recentIds = (visits.data ?? [])
    .filter((patient) => patient.doctorCode === doctor && !pinnedIds.includes(patient.patientId))
    .slice(0, 8)
    .map((patient) => patient.patientId);
  const ids = [...pinnedIds, ...recentIds];
  const cards = useAnswer(
    'get-patients-by-ids',
    { ids },
    { enabled: ids.length > 0, placeholderData: keepPreviousData },
  );
  const inOrder = (wanted: readonly number[]): FoundPatient[] =>
    wanted.flatMap((patientId) => {
      const card = cards.data?.find(({ id }) => id === patientId);
      return card ? { key: String(patientId), card, patientId } : [];
    });
  return {
    pinned: inOrder(pinnedIds),
    recent: inOrder(recentIds),
    isComing: pins.isPending || visits.isPending || cards.isLoading,
    failed: [pins, visits, cards].filter(({ isLoadingError }) => isLoadingError),
  };
}

type FailedQuery = Pick<UseQueryResult, 'error' | 'refetch'>;

/** Returns the id of the person's card at this doctor, after copying the newest card here if need be. */
export function useResolvePatient(): (found: FoundPatient) => Promise<number> {
  const bring = useBringPatient();
  return async ({ patientId, from }) => {
    if (!from) return patientId!;
    return (await bring({ fromDoctor: from.doctor, patientId: from.patientId })).patientId;
  };
}
