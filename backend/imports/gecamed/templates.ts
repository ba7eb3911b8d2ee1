/*
 * Reads text templates and sets of billing codes from the staged export, and adds those that the
 * doctor lacks. `readGecamedTemplates` changes nothing; `writeGecamedTemplates` saves what it
 * returns in one transaction and counts the added and the skipped. Both need the `own_` tables, so
 * `prepareGecamed` must have run to its end on the staged database.
 */
import { textOrRtf, valueText } from '#shared/imports/values.ts';
import { listCodeTemplates, saveCodeTemplate } from '../../billing/billing.ts';
import { type Database, type DoctorData, sql } from '../../core/database.ts';
import { addTextTemplates, type ImportedTextTemplate } from '../../prescriptions/prescriptions.ts';
import type { StagedRow } from '../staged-rows.ts';
import { rowsOf } from './store.ts';

export interface GecamedTemplates {
  texts: ImportedTextTemplate[];
  codeSets: { name: string; codes: { code: string; prefixes: string[] }[] }[];
}

/** The physicians' own templates; without ids, everybody's. */
export function readGecamedTemplates(db: Database, physicianIds: readonly string[]): GecamedTemplates {
  // Templates that name no physician are taken along whichever ids are chosen.
  const ofPhysicians = physicianIds.length
    ? sql`WHERE physician_id IS NULL OR physician_id IN ${sql.list(physicianIds)}`
    : sql.none;
  return {
    texts:
      db.all<StagedRow>`SELECT * FROM own_prescription_template ${ofPhysicians} ORDER BY row_number`.flatMap(
        (row) => {
          const text = textOrRtf(row.text);
          const [type] = rowsOf(db, 'prescription_type', 'id', row.prescription_type_id ?? null);
          // A template without text is dropped. One without a name is called by the first line of
          // its text.
          return text
            ? {
                name: valueText(row.name) || text.split('\n')[0]!,
                text,
                category: valueText(type?.name) || null,
              }
            : [];
        },
      ),
    codeSets:
      db.all<StagedRow>`SELECT * FROM own_billing_template ${ofPhysicians} ORDER BY row_number`.flatMap(
        (row) => {
          // Positions are compared as numbers, because as text 10 would come before 2.
          const codes = rowsOf(db, 'billing_template_rate', 'billing_template_id', row.id ?? null)
            .sort((one, other) => Number(one.position) - Number(other.position))
            .flatMap(({ code, quantity, suffixes }) => {
              // A set has no quantities: an act that is done twice stands in it twice.
              const times = Math.min(Math.max(Math.round(Number(quantity)) || 1, 1), 10);
              // The suffixes are split into single characters: AB becomes the prefixes A and B.
              const line = { code: valueText(code).toUpperCase(), prefixes: [...valueText(suffixes)] };
              // A quantity of 2.4 gives the line twice, 0 or unreadable text once, and 40 ten
              // times. The repeats are one shared object, so changing one would change them all.
              return line.code ? Array<typeof line>(times).fill(line) : [];
            });
          return codes.length ? { name: valueText(row.name) || codes[0]!.code, codes } : [];
        },
      ),
  };
}

export interface AddedTemplates {
  texts: number;
  sets: number;
  /** Were there already. */
  skipped: number;
}

/** Adds the templates that the doctor doesn't have yet. */
export function writeGecamedTemplates(
  staged: Database,
  physicianIds: readonly string[],
  here: DoctorData,
): AddedTemplates {
  const { texts, codeSets } = readGecamedTemplates(staged, physicianIds);
  return here.db.transaction(() => {
    const added = addTextTemplates(here, texts);
    // A set is known by its name together with its codes as JSON text, so the same name with other
    // codes is added as well. The order of the properties in `line` counts for this comparison.
    const known = new Set(listCodeTemplates(here.db).map(({ name, codes }) => `${name}\n${codes}`));
    let sets = 0;
    for (const { name, codes } of codeSets) {
      const written = JSON.stringify(codes);
      if (known.has(`${name}\n${written}`)) continue;
      // A set that occurs twice in the export is thereby saved once.
      known.add(`${name}\n${written}`);
      saveCodeTemplate(here, { name, codes: written });
      sets++;
    }
    // If 3 of 5 texts and 1 of 2 sets were added, 2 + 1 = 3 were skipped.
    return { texts: added, sets, skipped: texts.length - added + codeSets.length - sets };
  });
}
