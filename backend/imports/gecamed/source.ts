import { importNumber, importPhones, importPostalCode } from '#shared/imports/card.ts';
import { birthDateOfCard, importDay, isTrueCell, plausibleDay, valueText } from '#shared/imports/values.ts';
import { normalizeMatricule } from '#shared/patients/matricule.ts';
import { type Database, sql } from '../../core/database.ts';
import type { PatientCard } from '../../patients/patients.ts';
import {
  type Activity,
  activityByPatient,
  countsOfOwner,
  isInPeriod,
  type MapOwner,
  type OwnerCounts,
  oncePerChoices,
  ownerCounts,
  Selection,
} from '../selection.ts';
import type { ImportChoices, ImportSource, SourceOwner, SourcePerson } from '../source.ts';
import type { StagedRow } from '../staged-rows.ts';
import { gecamedInvoice } from './invoices.ts';
import type { GecamedTable } from './layout.ts';
import { gecamedRecords } from './records.ts';
import { gecamedFiles, gecamedProblems, prepareGecamed, rowsOf } from './store.ts';
import { writeGecamedTemplates } from './templates.ts';

/** Whose patient somebody is: his card's physician, or that of his first or latest visit. */
const ownerRules = ['patient', 'incident', 'lastIncident'] as const;

export const gecamed: ImportSource = {
  key: 'gecamed',
  // The readers of dumps and XML are loaded when somebody has an export.
  recognise: async (path) => (await import('./tables.ts')).recogniseGecamed(path),
  async *tables(found) {
    yield* (await import('./tables.ts')).readGecamedTables(found);
  },
  prepare: prepareGecamed,
  ownChoices: {
    ownerRule: ownerRules,
    foreignRecords: true,
    visits: true,
    prescriptions: true,
    scannedDocuments: true,
    labResults: true,
    memos: true,
    fixedTexts: true,
    toothNumbers: false,
    templates: true,
  },
  // The XML export has none of them.
  choiceTables: {
    labResults: ['laboratory_result'],
    toothNumbers: ['invoice'],
    templates: ['prescription_template', 'billing_template'],
  } satisfies Record<string, GecamedTable[]>,
  owners: ({ db }) => listOwners(db),
  namedFiles: gecamedFiles,
  problems: gecamedProblems,
  people: ({ db }, choices) => listPeople(db, choices),
  records: ({ db }, person, choices) => gecamedRecords(db, person, choices, selectionOf(db, choices)),
  *invoices({ db }, person, choices) {
    const selection = selectionOf(db, choices);
    for (const row of rowsOf(db, 'invoice', 'patient_id', person.reference))
      if (
        selection.takes(row.physician_id || null, person.isOwn) &&
        isInPeriod(importDay(row.created), choices)
      )
        yield gecamedInvoice(db, row, choices.own.toothNumbers === true);
  },
  ofDoctor: ({ db }, choices, here) => {
    if (choices.own.templates) writeGecamedTemplates(db, choices.ownerIds, here);
  },
};

interface DatedActivity extends Activity {
  first: string | null;
}
interface Person {
  row: StagedRow;
  activity: readonly DatedActivity[];
}

const selectionOf = oncePerChoices((db, choices) => {
  const doctors = new Set(
    db.all<{ id: string }>`SELECT id FROM own_physician WHERE ucm_code <> ''`.map(({ id }) => id),
  );
  return new Selection<Person>(
    choices,
    (physician) => doctors.has(physician),
    (person, mapOwner) => ownerBy(person, choices.own.ownerRule, mapOwner),
  );
});

function ownerBy(
  { row, activity }: Person,
  rule: ImportChoices['own'][string] | undefined,
  mapOwner: MapOwner,
) {
  const own =
    rule !== 'incident' && rule !== 'lastIncident' && row.physician_id && mapOwner(row.physician_id);
  if (own) return own;
  const isByLast = rule === 'lastIncident';
  const visits = activity.flatMap(({ owner, source, first, last }) => {
    const physician = owner && source === 'incident' ? mapOwner(owner) : null;
    return physician ? { physician, day: (isByLast ? last : first) ?? '' } : [];
  });
  visits.sort((one, other) => (one.day < other.day ? -1 : one.day > other.day ? 1 : 0));
  const visit = isByLast ? visits.at(-1) : visits[0];
  return visit?.physician ?? activity.map(({ owner }) => owner && mapOwner(owner)).find(Boolean) ?? null;
}

const listOwners = (db: Database): SourceOwner[] =>
  db.all<StagedRow & OwnerCounts>`
    SELECT physician.*, ${countsOfOwner(sql`physician.id`, 'incident')},
      (SELECT max(last) FROM own_activity WHERE owner = id) AS last
    FROM own_physician AS physician WHERE id IS NOT NULL ORDER BY people DESC, row_number`
    .filter((row) => row.people || !isTrueCell(row.obsolete))
    .map((row) => ({
      id: row.id!,
      name: [row.first_name, row.name].map(valueText).filter(Boolean).join(' '),
      providerCode: valueText(row.ucm_code).replace(/\D/g, '') || null,
      ...ownerCounts(row),
      lastRecordAt: row.last ?? null,
      card: {
        name: valueText(row.first_name),
        surname: valueText(row.name),
        specialty_text: valueText(row.speciality).split('\n')[0]!,
      },
    }));

function* listPeople(db: Database, choices: ImportChoices): Generator<SourcePerson> {
  const selection = selectionOf(db, choices);
  const activities = activityByPatient<DatedActivity>(db);
  const patients = db.all<StagedRow>`SELECT * FROM own_patient WHERE row_number IN
    (SELECT min(row_number) FROM own_patient WHERE id IS NOT NULL GROUP BY id) ORDER BY row_number`;
  for (const row of patients) {
    const share = selection.shareOf({ row, activity: activities.get(row.id!) ?? [] });
    if (share)
      yield {
        ...{ reference: row.id!, ...share, isDeleted: isTrueCell(row.deleted), card: gecamedCard(row) },
        writtenBirthDate: plausibleDay(row.birth_date),
      };
  }
}

export function gecamedCard(row: StagedRow): PatientCard {
  const matricule = normalizeMatricule(row.social_security_number);
  const gender = valueText(row.gender).toLowerCase();
  return {
    ...importNumber(matricule),
    name: valueText(row.first_name),
    surname: valueText(row.sur_name),
    maidenName: valueText(row.maiden_name),
    title: valueText(row.title),
    sex: /^(f|w)/.test(gender) ? 'female' : gender.startsWith('m') ? 'male' : null,
    birthDate: birthDateOfCard(matricule, row.birth_date),
    address: valueText(row.street_name),
    houseNumber: valueText(row.street_number),
    postalCode: importPostalCode(row.zip),
    city: valueText(row.locality),
    country: valueText(row.country),
    phone: importPhones([row.mobile, row.phone]),
    insurance: valueText(row.insurance),
    email: valueText(row.email),
  };
}
