/*
 * Measures two reads of the agenda, a week for several persons and a patient search, each beside
 * plain SQL on the same database. The gap between the two is what the dispatch and the shaping of
 * the answers cost. The installation is filled once and serves both figures.
 */
import { utcMoment } from '#shared/dates.ts';
import { addDoctor, openInstallation } from '../app/testing.ts';
import { figure } from '../app/testing-figures.ts';
import { seedLargeAgenda } from './testing-years.ts';

const DAY = 86_400_000;

/** A week of five persons among ten years, through the dispatch, against the bare SQL for the same rows. */
export async function bench() {
  const { close } = openInstallation();
  try {
    const here = addDoctor();
    const persons = seedLargeAgenda(here);
    const [from, to] = [new Date(), new Date(Date.now() + 7 * DAY)];
    const range = { from: from.toISOString(), to: to.toISOString() };
    // In SQLite, `CROSS JOIN` keeps the written order of the tables, so the appointments are gone
    // through first and their persons looked up.
    const bare = here.db.connection.prepare(`
      SELECT a.*, p.*, reason.reason_name, reason.color FROM calendar_appointments AS a
        CROSS JOIN calendar_appointment_persons AS link ON link.appointment_id = a.id
        LEFT JOIN calendar_temp_patients AS p ON p.id = a.patient_temp_id
        LEFT JOIN calendar_reasons AS reason ON reason.id = a.appointment_reason_id
      WHERE link.person_id = ? AND a.start_at >= ? AND a.start_at < ? ORDER BY a.start_at`);
    // The leading percent sign rules out an ordinary index, so this reads the whole table.
    const bareSearch = here.db.connection.prepare(
      "SELECT * FROM calendar_temp_patients WHERE surname LIKE '%schmit 1234%' OR name LIKE '%schmit 1234%'",
    );
    return [
      await figure(
        'agenda-range-read',
        () => Promise.all(persons.map((person) => here.ask('agenda-appointments', { person, ...range }))),
        () => persons.map((person) => bare.all(person, utcMoment(from), utcMoment(to))),
      ),
      await figure(
        'agenda-patient-search',
        () => here.ask('search-agenda-patients', { query: 'schmit 1234' }),
        () => bareSearch.all(),
      ),
    ];
  } finally {
    // Closes the installation even if a measurement throws.
    await close();
  }
}
