import { namesPerson, recordId, valueText } from '#shared/imports/values.ts';
import { type Activity, type MapOwner, oncePerChoices, Selection } from '../selection.ts';
import type { StagedRow } from '../staged-rows.ts';

export const ownerRules = ['referent', 'lastConsultation'] as const;

interface Person {
  row: StagedRow;
  activity: readonly Activity[];
}

export interface MediproSelection extends Selection<Person> {
  users: readonly StagedRow[];
}

export const selectionOf = oncePerChoices((db, choices): MediproSelection => {
  const users = db.all<StagedRow>`SELECT * FROM own_utilisateurs ORDER BY row_number`;
  const doctors = new Set(
    users.filter((user) => valueText(user.no_practicien)).map(({ id_users }) => id_users),
  );
  return Object.assign(
    new Selection<Person>(
      choices,
      (user) => doctors.has(user),
      (person, mapOwner) => ownerBy(person, users, choices.own.ownerRule === 'lastConsultation', mapOwner),
    ),
    { users },
  );
});

/**
 * The doctor whom the patient's card names, else the one with the most consultations, and of several the one of the
 * latest. Or simply the doctor of the latest.
 */
function ownerBy(
  { row, activity }: Person,
  users: readonly StagedRow[],
  isByLast: boolean,
  mapOwner: MapOwner,
): string | null {
  const referent = isByLast ? null : userNamed(row.referent, users);
  const mapped = referent && mapOwner(referent);
  if (mapped) return mapped;
  const visits = new Map<string, { count: number; last: string }>();
  for (const { owner, source, count, last } of activity) {
    const doctor = owner && source === 'consultation' ? mapOwner(owner) : null;
    if (!doctor) continue;
    const known = visits.get(doctor) ?? { count: 0, last: '' };
    visits.set(doctor, { count: known.count + count, last: last && last > known.last ? last : known.last });
  }
  const [best] = [...visits].sort(
    ([, one], [, other]) => (isByLast ? 0 : other.count - one.count) || (other.last > one.last ? 1 : -1),
  );
  // Without a consultation, whoever wrote anything else.
  return best?.[0] ?? activity.map(({ owner }) => owner && mapOwner(owner)).find(Boolean) ?? null;
}

/** The user whom a cell names, by number or by name. */
function userNamed(cell: string | null | undefined, users: readonly StagedRow[]): string | null {
  const id = recordId(cell);
  const user = users.find((one) =>
    id ? one.id_users === id : namesPerson(cell, one.firstname, one.lastname),
  );
  return user?.id_users ?? null;
}
