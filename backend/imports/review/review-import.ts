/*
 * Turns the user's import choices into a stored plan, and groups the export's users into the
 * doctors to choose from. A review replaces the earlier plan's tables, surveys the export, plans
 * the people from that survey and only then marks the plan complete. Until that mark is set,
 * `readImportPlan` refuses the plan, so a review that stops half-way can't be run.
 */
import { addMonths } from '#shared/dates.ts';
import { DoctorCode } from '../../core/data/doctor-code.ts';
import { heldDoctors } from '../../core/data/installation.ts';
import { inPieces, type Pieces, work } from '../../core/processes/work.ts';
import { refuse } from '../../core/refusal.ts';
import type { NewDoctor } from '../plan.ts';
import type { SourceOwner } from '../source.ts';
import { type StagedExport, stagedExport, surveyStagedExport } from '../staging/staging.ts';
import { countKnown } from './count-known.ts';
import { newDoctorCard } from './new-doctor.ts';
import { planPeople } from './plan-people.ts';
import { completePlan, expirePlan, startPlan } from './plan-store.ts';
import { choicesOf, type ImportRequest } from './request.ts';

/**
 * Works out what an import with these choices would do, and stores it as the plan that the run follows. `answer` may then
 * decide what the cards don't tell.
 */
export function reviewImport(
  request: ImportRequest,
  answer?: (staged: StagedExport) => Pieces,
): Promise<void> {
  return work('import-review', null, async ({ progress, signal }) => {
    const staged = stagedExport();
    // `newDoctorsOf` is evaluated first: if it refuses, the earlier plan's tables haven't been
    // dropped yet.
    startPlan(staged.db, request, newDoctorsOf(staged, request));
    const people = staged.owners.reduce((sum, owner) => sum + owner.people, 0);
    // One entry per doctor, in the request's order: `planPeople` reads the surveyed people back by
    // that index.
    const survey = await surveyStagedExport(
      request.doctors.map(({ doctor }) => choicesOf(request, doctor)),
      { signal, report: (done) => progress(people ? Math.min(0.8, (0.8 * done) / people) : null, 'survey') },
    );
    await inPieces(() => planPeople(staged, request), {
      signal,
      // Planning fills the last fifth: half done shows as 0.9. Null is passed on, as arithmetic
      // would turn it into 0.8.
      progress: (part, step) => progress(part === null ? null : 0.8 + 0.2 * part, step),
    });
    const known = await inPieces(() => countKnown(staged, request), { signal });
    completePlan(staged.db, { ...survey, known });
    if (answer)
      await inPieces(() => answer(staged), { signal }).catch((error) => {
        // The plan was already complete when the answers began. Half-answered, it must not be run.
        expirePlan(staged.db);
        throw error;
      });
  });
}

function newDoctorsOf(
  { owners }: StagedExport,
  { doctors, isPractice, documentsDisk }: ImportRequest,
): NewDoctor[] {
  const missing = doctors.filter(({ doctor }) => !heldDoctors().includes(doctor));
  if (missing.length && !isPractice) refuse('doctor_not_found');
  // The first user in the export's order who belongs to the doctor supplies the card. Without one,
  // the review is refused.
  return missing.map(({ doctor, ownerIds, isArchived }) => ({
    doctor,
    isArchived,
    documentsDisk,
    card: newDoctorCard(owners.find(({ id }) => ownerIds.includes(id))?.card ?? refuse('doctor_not_found')),
  }));
}

/** The doctors of the export, by provider code. Several of its users may be one of them. */
export function practiceDoctorsOf(owners: readonly SourceOwner[]) {
  const doctors = new Map<DoctorCode, SourceOwner[]>();
  for (const owner of owners) {
    const code = DoctorCode.parse(owner.providerCode ?? '');
    if (code && !/^0+$/.test(code)) doctors.set(code, [...(doctors.get(code) ?? []), owner]);
  }
  // Measured against the export's own newest record, not today, so an old export doesn't archive
  // everybody.
  const newest = lastRecordOf(owners);
  return [...doctors].map(([doctor, all]) => {
    // Sorts in place, so `ownerIds` starts with the main user too. The id breaks ties.
    const [main] = all.sort((one, other) => other.people - one.people || one.id.localeCompare(other.id));
    const last = lastRecordOf(all);
    return {
      doctor,
      name: main!.name,
      ownerIds: all.map(({ id }) => id),
      people: sumOf(all, 'people'),
      visits: sumOf(all, 'visits'),
      documents: sumOf(all, 'documents'),
      invoices: sumOf(all, 'invoices'),
      lastRecordAt: last || null,
      isHere: heldDoctors().includes(doctor),
      /** Nothing of the last six months: he has left the practice. */
      isArchived: !!newest && last.slice(0, 10) < addMonths(newest.slice(0, 10), -6),
    };
  });
}

/**
 * Compares as text, which needs dates written year first. Without records it gives '', which sorts
 * before every date.
 */
const lastRecordOf = (owners: readonly SourceOwner[]): string =>
  owners.reduce((last, { lastRecordAt }) => (lastRecordAt && lastRecordAt > last ? lastRecordAt : last), '');

const sumOf = (owners: readonly SourceOwner[], key: 'people' | 'visits' | 'documents' | 'invoices') =>
  owners.reduce((sum, owner) => sum + owner[key], 0);
