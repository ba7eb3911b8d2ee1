import { countryOfPostalCode } from '#shared/imports/card.ts';
import { joinLines, plausibleDay, textOrRtf, valueText } from '#shared/imports/values.ts';
import { type Database, sql } from '../../core/database.ts';
import { addTextTemplates } from '../../prescriptions/prescriptions.ts';
import { type Activity, activityByPatient, Selection } from '../selection.ts';
import type { ImportChoices, ImportSource, SourceOwner, SourcePerson } from '../source.ts';
import type { StagedRow } from '../staged-rows.ts';
import { gestomedCard, writtenNumber } from './card.ts';
import { gestomedRecords } from './records.ts';
import { gestomedFiles, gestomedProblems, isPatient, prepareGestomed } from './store.ts';

const WITHOUT_SECTION = 'Sans section';

/** The program of a single doctor, who sorts his patients into sections. These can be chosen as doctors are elsewhere. */
export const gestomed: ImportSource = {
  key: 'gestomed',
  names: { table: 'clients', columns: ['NOM', 'PRENOM'] },
  recognise: async (path) => (await import('./tables.ts')).recogniseGestomed(path),
  async *tables(found) {
    yield* (await import('./tables.ts')).readGestomedTables(found);
  },
  prepare: prepareGestomed,
  ownChoices: { textTemplates: true },
  owners: ({ db }) => listSections(db),
  namedFiles: gestomedFiles,
  problems: gestomedProblems,
  people: ({ db }, choices) => listPeople(db, choices),
  records: ({ db }, person, choices) => gestomedRecords(db, person, choices),
  ofDoctor({ db }, { own }, here) {
    if (!own.textTemplates) return;
    const known = new Set(
      here.db.all<{ name: string }>`SELECT name FROM texts_templates`.map(({ name }) => name),
    );
    addTextTemplates(
      here,
      readTemplates(db).filter(({ name }) => !known.has(name)),
    );
  },
};

const section = sql`coalesce(nullif(trim((SELECT SECTION FROM own_cltsuppl AS supplement
  WHERE supplement.CLT_NO = client.CLT_NO ORDER BY row_number DESC)), ''), ${WITHOUT_SECTION})`;

function listSections(db: Database): SourceOwner[] {
  const sections = db.all<{ name: string; people: number; documents: number; last: string | null }>`
    SELECT ${section} AS name, count(DISTINCT CLT_NO) AS people, max(last) AS last,
      total(count) FILTER (WHERE kind = 'document') AS documents
    FROM own_clients AS client LEFT JOIN own_activity ON patient = CLT_NO
    WHERE CLT_NO IS NOT NULL GROUP BY 1 ORDER BY 1`;
  if (sections.length < 2) return [];
  return sections.map(({ name, people, documents, last }) => ({
    id: name,
    name,
    providerCode: null,
    people,
    visits: 0,
    documents,
    invoices: 0,
    lastRecordAt: last,
    card: {},
  }));
}

interface Client {
  section: string;
  activity: readonly Activity[];
}

function* listPeople(db: Database, choices: ImportChoices): Generator<SourcePerson> {
  const selection = new Selection<Client>(
    choices,
    () => false,
    (client) => client.section,
  );
  const activities = activityByPatient(db);
  const clients = db.all<StagedRow>`SELECT client.*, ${section} AS section FROM own_clients AS client
    GROUP BY CLT_NO HAVING min(row_number) ORDER BY row_number`;
  for (const row of clients.filter(isPatient)) {
    const reference = row.CLT_NO!;
    const share = selection.shareOf({ section: row.section!, activity: activities.get(reference) ?? [] });
    if (!share) continue;
    const written = writtenNumber(row);
    const card = gestomedCard(row);
    yield {
      reference,
      ...share,
      isDeleted: false,
      card,
      writtenBirthDate: plausibleDay(row.DATE_NAISS),
      ...(!countryOfPostalCode(row.CODE_POST) && { guessed: ['country'] }),
      ...(written && { writtenNumber: written }),
    };
  }
}

const readTemplates = (db: Database) =>
  db.all<StagedRow>`SELECT * FROM own_ordtxt ORDER BY row_number`.flatMap((row) => {
    const name = valueText(row.DESIG);
    const text = joinLines([name, textOrRtf(row.PRESENTAT), textOrRtf(row.DEF_DOSAGE)]);
    return name ? { name, text, category: null } : [];
  });
