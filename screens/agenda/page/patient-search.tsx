/*
 * Searches patients at the doctors of the shown persons and puts the chosen one into the view
 * store as `history`. The text typed into the select goes through a query that asks the doctors in
 * parallel, merges their hits and ranks them. Each hit carries the doctor it came from, since the
 * same patient can turn up at several. If only some doctors fail, the hits of the others are shown
 * with a notice.
 */
import { Text } from '@mantine/core';
import { useQuery } from '@tanstack/react-query';
import { useTranslation } from 'react-i18next';
import type { CalendarPatientCandidate } from '#shared/agenda/patients.ts';
import type { CalendarPerson } from '#shared/agenda/persons.ts';
import { joined } from '#shared/documents/people.ts';
import { shownMatricule } from '#shared/patients/matricule.ts';
import { makeRequest } from '../../data/operations.ts';
import { nearestFirst } from '../../patients/search/find.ts';
import { NotAllAnswered } from '../../patients/search/not-all-answered.tsx';
import { useDoctorName } from '../../shell/context.ts';
import { SearchSelect } from '../../ui/forms/search-select.tsx';
import { useAgendaView } from '../view-store.ts';
import classes from './page.module.css';

/** A patient of the agenda, and the doctor at whom he was found. */
export type SearchedPatient = CalendarPatientCandidate & { doctorCode: string };

/** Finds a patient at the doctors of the shown persons, and lists his visits. */
export function PatientSearch({ shown }: { shown: readonly CalendarPerson[] }) {
  const { t } = useTranslation();
  const agenda = useAgendaView();
  const doctorName = useDoctorName();
  // Several shown persons can share one doctor, who must be asked only once; otherwise the hits
  // would appear twice under the same key.
  const doctors = [...new Set(shown.map(({ doctorCode }) => doctorCode))];
  return (
    <div className={classes.search}>
      <SearchSelect<SearchedPatient>
        aria-label={t('calendar.search.label', 'Chercher les rendez-vous d’un patient')}
        aria-keyshortcuts="/"
        placeholder={t('calendar.search.placeholder', 'Cherchez')}
        listWidth="20rem"
        value={null}
        onChange={(history) => history && agenda.set({ history })}
        useFound={(typed) => useCalendarPatientSearch(typed, doctors)}
        keyOf={({ doctorCode, source, id }) => `${doctorCode}:${source}:${id}`}
        nameOf={({ displayName }) => displayName}
        show={({ displayName, matricule, phone, doctorCode }) => (
          <>
            <Text fw={500}>{displayName}</Text>
            <Text size="xs" c="dimmed">
              {joined(
                ' · ',
                matricule ? shownMatricule(matricule) : phone,
                doctors.length > 1 ? doctorName(doctorCode) : null,
              )}
            </Text>
          </>
        )}
      />
    </div>
  );
}

function useCalendarPatientSearch(typed: string, doctors: readonly string[]) {
  // Trimmed, so that "dupont" and "dupont " share one query key and the space starts no new
  // search.
  const input = { query: typed.trim() };
  // The doctors are part of the key, so a change of the shown persons searches again. With a
  // gcTime of 0, an answer leaves the cache as soon as nothing uses it.
  const { data, error } = useQuery({
    queryKey: ['agenda-header-search', input, doctors],
    gcTime: 0,
    async queryFn() {
      // An empty field gives an empty result without asking anyone.
      if (!input.query) return { found: [], failed: [] };
      // Unlike Promise.all, allSettled waits for all the answers, so one doctor's failure doesn't
      // discard the hits of the others.
      const answers = await Promise.allSettled(
        doctors.map((doctorCode) => makeRequest('search-agenda-patients', input, doctorCode)),
      );
      const hits: SearchedPatient[] = [];
      const failed: { doctor: string; reason: unknown }[] = [];
      // The answers stand in the order of the requests, so the index leads back to the doctor.
      answers.forEach((answer, index) => {
        const doctorCode = doctors[index]!;
        if (answer.status === 'rejected') failed.push({ doctor: doctorCode, reason: answer.reason });
        else hits.push(...answer.value.map((hit) => ({ ...hit, doctorCode })));
      });
      // One failure out of two is reported beside the hits; two out of two make the whole query
      // fail with the first reason. The first condition matters without doctors, where 0 equals 0
      // and there is no reason to throw.
      if (failed.length && failed.length === doctors.length) throw failed[0]!.reason;
      // The hits arrive grouped by doctor; this puts them in one alphabetical order before they
      // are ranked.
      hits.sort((a, b) => a.displayName.localeCompare(b.displayName));
      // Presents a hit to nearestFirst with the maiden name under the key `maiden_name`.
      const namesOf = ({ maidenName, ...hit }: SearchedPatient) => ({ ...hit, maiden_name: maidenName });
      return { found: nearestFirst(hits, input.query, namesOf), failed };
    },
  });
  return { data: data?.found, error, notice: data && <NotAllAnswered failed={data.failed} /> };
}
