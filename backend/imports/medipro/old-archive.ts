import {
  cleanText,
  importDay,
  joinBlocks,
  joinLines,
  nameTokens,
  numberValue,
  printed,
  textOrRtf,
  valueText,
} from '#shared/imports/values.ts';
import { birthDateFromMatricule } from '#shared/patients/matricule.ts';
import { fold } from '#shared/text.ts';
import type { Database } from '../../core/database.ts';
import { fileRecord } from '../documents.ts';
import type { ImportRecord, LeftOut } from '../source.ts';
import type { StagedRow } from '../staged-rows.ts';
import { imageName, isOfMedipro, oldNames } from './files.ts';
import { OLD_LAB_TYPE, oldMemoColumns, oldPrescriptionTypes } from './layout.ts';
import { oldLabReports } from './old-labs.ts';
import { textRecord } from './papers.ts';
import { rowsOf } from './store.ts';
import { measureColumns, mediproVisit } from './visits.ts';

type Converted = Generator<ImportRecord | LeftOut>;

/** So many visits that stand on another card mean that the whole person does. */
const MOVED_VISITS = 3;
/** A shorter text may be the same by chance. */
const PROBE_LENGTH = 12;

/**
 * What the program before MediPro knew of a patient and MediPro didn't take over. `known` holds the texts that the import
 * already has of him, by day.
 */
export function* oldRecords(
  db: Database,
  patient: StagedRow,
  known: ReadonlyMap<string, readonly string[]>,
  keepsImplausible: boolean,
): Converted {
  const id = patient.id_patients ?? null;
  const [card] = rowsOf(db, 'zz_patients', 'CODE', id);
  const documents = rowsOf(db, 'zz_documents', 'PATIENT', id);
  const visits = rowsOf(db, 'zz_visites', 'PATIENT', id);
  if (!card && !documents.length && !visits.length) return;
  if (card && !isSamePerson(card, patient)) {
    const names = [card.NOM, card.PRENOM, card.MATRICULE].map(valueText).filter(Boolean);
    yield { kind: 'left-out', because: 'other-person', what: `Ancien logiciel : ${names.join(' ')}` };
    return;
  }
  const holders = holdersOf(db, id!, visits);
  const isKnown = (day: string | null, text: string) => {
    const probe = probeOf(text);
    const texts = [...(known.get(day ?? '') ?? []), ...(day ? textsElsewhere(db, day, holders) : [])];
    return probe ? texts.some((one) => probeOf(one).includes(probe)) : texts.length > 0;
  };

  const types = new Map(
    db.all<StagedRow>`SELECT CODE, ORDRE, DESCRIPT FROM own_zz_codes`.map((type) => [type.CODE, type]),
  );
  const images = new Set<string>();
  for (const row of documents) {
    const type = types.get(row.TYPEDOC ?? '');
    const kind = valueText(type?.DESCRIPT).toUpperCase();
    if (valueText(row.TYPEDOC) === OLD_LAB_TYPE) continue;
    const reference = `zz_documents:${row.row_number}`;
    const day = importDay(row.DATE);
    const title = [valueText(type?.ORDRE) || 'Document', valueText(row.REF)].filter(Boolean).join(' — ');
    if (kind === 'IMG') {
      const name = imageName(row);
      // Several rows may name the same picture.
      if (!name || images.has(name.toLowerCase())) continue;
      images.add(name.toLowerCase());
      yield* oldImage(db, row, name, reference, day, `${title} (ancien logiciel)`);
    } else if (kind === 'TXT' || !valueText(row.TYPEDOC)) {
      const text = cleanText(textOrRtf(row.TEXTE2) || textOrRtf(row.TEXTE));
      if (text && !isKnown(day, text))
        yield* textRecord(reference, title, day, `${title} (ancien logiciel)\n\n${text}`, {
          ...(oldPrescriptionTypes.has(valueText(row.TYPEDOC)) ? { isAnalysis: true } : { isLetter: true }),
        });
    }
  }
  yield* oldLabReports(db, patient, documents);
  for (const row of visits) {
    const text = cleanText(textOrRtf(row.TEXTE));
    const isMeasured = Object.keys(measureColumns).some((column) => numberValue(row[column]));
    if ((!text && !isMeasured) || isKnown(importDay(row.DDATE), text)) continue;
    yield* mediproVisit(
      { ...row, ch_date: row.DDATE ?? null, Diagnostic: text },
      `zz_visites:${row.row_number}`,
      keepsImplausible,
    );
  }
  yield* oldMemo(db, card, visits, [...known.values()].flat());
}

/** Long enough texts are compared by their letters and digits: programs change blanks, accents and line breaks. */
function probeOf(text: string): string {
  const letters = fold(text).replace(/[^a-z0-9]/g, '');
  return letters.length < PROBE_LENGTH ? '' : letters.slice(0, 400);
}

/** The other cards to which MediPro has moved the patient's visits, when it joined two cards. */
function holdersOf(db: Database, patient: string, visits: readonly StagedRow[]): Set<string> {
  const counts = new Map<string, number>();
  for (const visit of visits) {
    const probe = probeOf(textOrRtf(visit.TEXTE));
    const day = importDay(visit.DDATE);
    if (!probe || !day) continue;
    const same = db.all<{ patient: string; text: string }>`
      SELECT patient, text FROM own_visit_texts WHERE day = ${day} AND patient <> ${patient}`;
    for (const one of same)
      if (probeOf(one.text).includes(probe)) counts.set(one.patient, (counts.get(one.patient) ?? 0) + 1);
  }
  return new Set([...counts].filter(([, count]) => count >= MOVED_VISITS).map(([holder]) => holder));
}

const textsElsewhere = (db: Database, day: string, holders: ReadonlySet<string>): string[] =>
  holders.size
    ? db.all<{ patient: string; text: string }>`SELECT patient, text FROM own_visit_texts WHERE day = ${day}`
        .filter(({ patient }) => holders.has(patient))
        .map(({ text }) => text)
    : [];

/** Whether a card of the old program is the patient's who has its number now. */
export function isSamePerson(card: StagedRow, patient: StagedRow): boolean {
  const [old, now] = [card.MATRICULE, patient.matricule].map((cell) =>
    valueText(cell).replace(/\D/g, ''),
  ) as [string, string];
  const eleven = old.slice(0, 11);
  if (eleven.length === 11 && !/^0+$/.test(eleven) && eleven === now.slice(0, 11)) return true;
  const [names, ownNames] = [
    [card.NOM, card.PRENOM],
    [patient.Nom, patient.Prenom],
  ].map((pair) => pair.map((name) => nameTokens(name).join(' '))) as [string[], string[]];
  const born = birthDateFromMatricule(old);
  const ownBorn = importDay(patient.date_naissance) ?? birthDateFromMatricule(now);
  const sameNames = [...names].sort().join(' ') === [...ownNames].sort().join(' ');
  if (sameNames) return !born || !ownBorn || differences(born, ownBorn) <= 2;
  return !!born && born === ownBorn && names.some((name, index) => name && name === ownNames[index]);
}

const differences = (one: string, other: string): number =>
  [...one].filter((digit, index) => digit !== other[index]).length;

function* oldImage(
  db: Database,
  row: StagedRow,
  name: string,
  reference: string,
  day: string | null,
  title: string,
): Converted {
  if (isOfMedipro(db, name, row.PATIENT ?? null)) return;
  const page = numberValue(row.PAGE) ?? 0;
  const at = day && `${day} 00:00:00`;
  yield fileRecord(
    db,
    { names: oldNames(name), patient: row.PATIENT ?? null, what: name },
    { reference, at, title, description: page > 0 ? `Page ${page}` : null },
  );
}

function* oldMemo(
  db: Database,
  card: StagedRow | undefined,
  visits: readonly StagedRow[],
  known: readonly string[],
): Converted {
  const all = fold(known.join('\n')).replace(/[^a-z0-9]/g, '');
  const parts = Object.entries(oldMemoColumns).map(([column, label]) => {
    const text = cleanText(textOrRtf(card?.[column]));
    return text && !all.includes(fold(text).replace(/[^a-z0-9]/g, '')) ? `${label} :\n${text}` : '';
  });
  const perimeters = visits.flatMap((visit) => {
    const written = numberValue(visit.PERIMETRE) ?? 0;
    const perimeter = written >= 1000 ? written / 100 : written;
    return perimeter > 0 ? `${printed(visit.DDATE) || '?'} : ${String(perimeter).replace('.', ',')}` : [];
  });
  if (perimeters.length) parts.push(joinLines(['Périmètre :', ...perimeters]));
  const text = joinBlocks(parts);
  if (!text) return;
  const last = db.value<string | null>`SELECT last_day FROM own_old_archive`;
  const heading = last ? `Ancien logiciel (jusqu'en ${last.slice(0, 4)})` : 'Ancien logiciel';
  yield {
    kind: 'memo',
    reference: `zz_patients:${card?.CODE ?? visits[0]?.PATIENT}`,
    at: `${last ?? '1900-01-01'} 00:00:00`,
    text: joinBlocks([heading, text]),
  };
}
